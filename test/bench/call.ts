import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { stripTypeScriptTypes } from 'node:module';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Handlers } from '@halvek/shared/ipc/channels/index';
import { answerWith } from '../../src/main/shell/ipc/registry.ts';
import { stateHandlers } from '../../src/main/state/handlers.ts';
import { testState } from '../../src/main/state/testing.ts';
import { Runtime } from '../../src/runtime/runtime.ts';
import type { Comparison } from './compare.ts';

const root = path.join(import.meta.dirname, '../..');

/** A request of the UI, checked, handled and answered; against the runtime's channel alone, in the same page. */
export const call = async (): Promise<Comparison> => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-bench-'));
  const ui = `${folder}/ui`;
  mkdirSync(ui);
  copyFileSync(`${root}/src/ui/public/icon.png`, `${ui}/icon.png`);
  const scripts = {
    page: 'src/runtime/page/bridge.ts',
    rows: 'src/runtime/rows.ts',
    wire: 'src/bridge/wire.ts',
    compare: 'test/bench/compare.ts',
  };
  for (const [name, file] of Object.entries(scripts)) {
    const text = stripTypeScriptTypes(readFileSync(`${root}/${file}`, 'utf8'));
    writeFileSync(`${ui}/${name}.js`, text.replace('../rows.ts', './rows.js'));
  }
  writeFileSync(`${ui}/index.html`, '<!doctype html><script type="module" src="bench.js"></script>');
  writeFileSync(
    `${ui}/bench.js`,
    `import * as page from './page.js';
    import { createWire } from './wire.js';
    import { compareCalls } from './compare.js';
    const wire = createWire(page);
    const input = { paneId: 'none' };
    page.call('measured', await compareCalls(() => wire.call('pane:scrollback', input), () => page.call('bare', input)));`,
  );
  const answer = answerWith(stateHandlers(testState().state, () => null) as unknown as Handlers);
  const measured = Promise.withResolvers<Comparison>();
  const runtime = await Runtime.start({ folder: `${folder}/browser`, ui, name: 'Bench', headless: true });
  await runtime.openWindow({
    bounds: { width: 800, height: 600 },
    answer: (window, channel, input) => {
      if (channel === 'measured') return measured.resolve(input as Comparison);
      return channel === 'bare' ? { ok: true, data: { data: '', end: 0 } } : answer(window, channel, input);
    },
  });
  const result = await measured.promise;
  await runtime.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return result;
};
