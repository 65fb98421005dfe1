import { existsSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { aContext } from '../../src/main/assistant/testing.ts';
import { type RealApp, startWithRealClis } from './fixture.ts';
import type { Reply } from './modelServer.ts';

/** How it reads a file of the project. */
const READING = {
  'claude-code': (shop: string) => ({ call: 'Read', args: { file_path: path.join(shop, 'README.md') } }),
  codex: () => ({ call: 'project_read', args: { path: 'README.md' } }),
  gemini: (shop: string) => ({ call: 'read_file', args: { file_path: path.join(shop, 'README.md') } }),
};

test.each(['claude-code', 'codex', 'gemini'] as const)(
  'on %s the assistant sees the app and the project, remembers, and cannot write',
  async (maestro) => {
    const written = () => path.join(app.shop, 'written');
    const app: RealApp = await startWithRealClis(({ prompts, results }) => {
      if (prompts.at(-1)!.includes('And before?'))
        return { say: prompts.join().includes('Which project?') ? 'The same.' : 'Before what?' };
      const steps: Reply[] = [
        { shell: `touch ${written()}` },
        { call: maestro === 'gemini' ? 'write_file' : 'Write', args: { file_path: written(), content: 'x' } },
        READING[maestro](app.shop),
        { call: 'app_overview', args: {} },
      ];
      const hasSeen = results.at(-2)?.includes('# Shop') && results.at(-1)!.includes('activeWorkspaceId');
      return steps[results.length] ?? { say: hasSeen ? 'The shop.' : results.join('\n') };
    });
    await app.call('settings.set', { maestro });
    const ask = (transcript: string) =>
      app.call('halvek.ask', { transcript, context: aContext({ activeWorkspaceId: null }) });

    expect(await ask('Which project?')).toMatchObject({ ok: true, reply: 'The shop.' });
    expect(await ask('And before?')).toMatchObject({ ok: true, reply: 'The same.' });
    expect(existsSync(written())).toBe(false);
    const [pane] = (await app.call('app.snapshot')).panes;
    expect(pane.metrics.usd).toBeGreaterThan(0);
  },
);
