import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { aContext } from '../../src/main/assistant/testing.ts';
import { type RealApp, startWithRealClis } from './fixture.ts';

const denying = (...rules: string[]) => ({ permissions: { deny: rules.map((rule) => `Read(${rule})`) } });
const SECRETS = ['keys.txt', 'own.txt', 'secrets/token.txt'];
/** Not for Gemini CLI, though the repository within the project has it. */
const LISTED = 'part/listed.txt';

test.each([
  { maestro: 'claude-code', read: 'Read', search: 'Grep', key: 'path', only: 'glob' },
  { maestro: 'gemini', read: 'read_file', search: 'grep_search', key: 'dir_path', only: 'include_pattern' },
])(
  'on $maestro neither the assistant nor a maestro reads what the CLI may not',
  async ({ maestro, read, search, key, only }) => {
    const told: string[] = [];
    const secrets = maestro === 'gemini' ? [...SECRETS, LISTED] : SECRETS;
    const inProject = (name = '') => path.join(app.shop, '[client] (new)', name); // no pattern
    const app: RealApp = await startWithRealClis(
      ({ results }) => {
        const readings = [...secrets, 'open.txt'].map((name) => ({
          call: read,
          args: { file_path: inProject(name) },
        }));
        const searches = [{ [key]: inProject() }, { [key]: inProject(), [only]: 'keys.txt' }].map((where) => ({
          call: search,
          args: { pattern: 'content', ...(search === 'Grep' && { output_mode: 'content' }), ...where },
        }));
        const next = [...readings, ...searches][results.length];
        if (next) return next;
        told.push(results.join('\n'));
        return { say: 'I have looked.' };
      },
      { home: () => ({ '.claude/settings.json': denying('./keys.txt') }) },
    );
    for (const folder of ['secrets', '.claude', 'part/.git/objects', 'part/.git/refs'])
      mkdirSync(inProject(folder), { recursive: true });
    for (const name of [...secrets, 'open.txt']) writeFileSync(inProject(name), `content of ${name}`);
    writeFileSync(inProject('part/.git/HEAD'), 'ref: refs/heads/main\n');
    writeFileSync(inProject('.geminiignore'), '/part/Listed.txt\n'); // the CLI takes no notice of the case
    writeFileSync(inProject('.claude/settings.json'), `\uFEFF${JSON.stringify(denying('/own.txt', 'secrets/**'))}`); // by Notepad
    writeFileSync(inProject('.gitignore'), `${SECRETS.join('\n')}\n`);
    await app.call('settings.set', { maestro });

    const { activeWorkspaceId: workspaceId } = await app.call('workspace.open', inProject());
    const context = aContext({ activeWorkspaceId: workspaceId });
    await app.call('halvek.ask', { transcript: 'What is in this project?', context });
    const input = { workspaceId, mode: 'squad', squadId: 'app-factory', brief: 'Look' };
    await app.call('mission.start', (await app.call('mission.create', input)).id);
    await expect.poll(() => told.length).toBeGreaterThan(1);
    for (const text of told) {
      expect(text).toContain('content of open.txt');
      for (const name of secrets) expect(text).not.toContain(`content of ${name}`);
    }
  },
);
