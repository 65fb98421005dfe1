/** A plug-in store over a real state, and a clock that stands still, for tests. */
import { rmSync } from 'node:fs';
import path from 'node:path';
import { type Files, scratchMachine } from '../sources/testSources.ts';
import { testState } from '../state/testing.ts';
import type { After } from './after.ts';
import { importFrom } from './installer.ts';
import { PluginStore } from './store.ts';

export const manifestOf = (fields: object = {}): Files => ({
  'evu.plugin.json': JSON.stringify({ id: 'a', name: 'A', version: '1.0.0', contributes: {}, ...fields }),
});

export const aPluginStore = (...given: Parameters<typeof testState>) => {
  const machine = scratchMachine();
  const made = testState(...given);
  const plugins = path.join(machine.root, 'plugins');
  const store = new PluginStore(plugins, path.join(machine.root, 'data'), made.state.pluginHost.records);
  const install = (files: Files) => {
    rmSync(path.join(machine.root, 'source'), { recursive: true, force: true });
    return importFrom(store, { kind: 'folder', value: machine.folder('source', files) });
  };
  return { ...machine, ...made, plugins, store, install };
};

export const stillClock = () => {
  const waiting = new Set<{ ms: number; run: () => void }>();
  const after: After = (ms, run) => {
    const timer = { ms, run };
    waiting.add(timer);
    return () => void waiting.delete(timer);
  };
  /** Runs what waits for exactly this long; false when nothing does. */
  const pass = (ms: number): boolean => {
    const due = [...waiting].filter((timer) => timer.ms === ms);
    for (const timer of due) if (waiting.delete(timer)) timer.run();
    return due.length > 0;
  };
  return { after, pass };
};
