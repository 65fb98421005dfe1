import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Maestro } from '../contract.ts';
import { CursorMaestro } from './cursor.ts';
import { GeminiMaestro } from './gemini.ts';
import { GrokMaestro } from './grok.ts';
import { configureOptions, scratch, startOptions } from './scratchCli.ts';
import { followLanguage } from '../../common/sentences.ts';

followLanguage(() => 'pt-BR');

const CLI = `
  const { HOME, CURSOR_CONFIG_DIR, GROK_HOME, GEMINI_CLI_HOME, GEMINI_SYSTEM_MD } = process.env;
  if (args.join() === 'status') process.exit(existsSync(HOME + '/keychain') ? 0 : 1);
  const places = [HOME + '/.cursor/mcp.json', CURSOR_CONFIG_DIR + '/cli-config.json', GROK_HOME + '/config.toml'];
  const files = [...places, GEMINI_CLI_HOME + '/.gemini/settings.json', GEMINI_SYSTEM_MD].map((path) => {
    try {
      return readFileSync(path, 'utf8');
    } catch {}
  });
  log({ args: GEMINI_SYSTEM_MD ? [...args, readFileSync(0, 'utf8')] : args, files });
  print({ type: 'system', subtype: 'init', session_id: 's1' });
  print({ type: 'init', session_id: 's1' });
  print({ type: 'end', sessionId: 's1' });`;

const MESSAGE = '[USER MESSAGE DURING MISSION] Go on';

test.each<[string, Maestro, string, (workspace: string) => { first: RegExp; resumed: string; files: RegExp }]>([
  [
    'agent',
    new CursorMaestro(),
    'CURSOR_API_KEY',
    (shop) => {
      const common = `--print --output-format stream-json --force --trust --workspace ${shop} --model m`;
      return {
        first: new RegExp(`^${common} -- You are an autonomous .*You are the MAESTRO.*\n\n---\n\nmissionId: m1\n`, 's'),
        resumed: `${common} --resume s1 -- ${MESSAGE}`,
        files: /relay-token.*Shell\(\*\)/,
      };
    },
  ],
  [
    'gemini',
    new GeminiMaestro(),
    'GEMINI_API_KEY',
    () => ({
      first: /^--output-format stream-json --approval-mode yolo -m m missionId: m1\n/,
      // It can't go on with a session, so it is told all.
      resumed: `--output-format stream-json --approval-mode yolo -m m missionId: m1\n\nUSER'S BRIEF:\nAdd a page, and what was done`,
      files: /relay-token.*660000.*run_shell_command.*You are an autonomous .*You are the MAESTRO/,
    }),
  ],
  [
    'grok',
    new GrokMaestro(),
    'XAI_API_KEY',
    (shop) => ({
      first: /^-p missionId: m1\n.* --deny Write --rules In this CLI.*You are the MAESTRO.* -m m$/s,
      resumed: `-p ${MESSAGE} --resume s1 --output-format streaming-json --always-approve --cwd ${shop} `,
      files: /relay-token/,
    }),
  ],
])('%s leads a mission', async (name, maestro, key, expected) => {
  const { install, logged, leftovers, workspace } = scratch();
  expect(await maestro.detect()).toMatchObject({ installed: false, ready: false });
  install(name, CLI);
  expect(await maestro.detect()).toMatchObject({ installed: true, ready: false });
  expect(await maestro.detect({ [key]: 'key' })).toEqual({ installed: true, version: `${name} 1.0`, ready: true });

  let output = '';
  const config = await maestro.configure({ ...configureOptions(workspace), model: 'm' });
  const run = await maestro.start(
    startOptions((chunk) => (output += chunk)),
    config,
  );
  await expect.poll(() => output).toContain('em espera');
  run.send('Go on');
  await expect.poll(() => output).toMatch(/em espera.*em espera/s);
  const [first, second] = logged();
  const { first: firstArgs, resumed, files } = expected(workspace);
  expect(first.args.join(' ')).toMatch(firstArgs);
  expect(second.args.join(' ').startsWith(resumed)).toBe(true);
  expect(second.args.join(' ')).toContain(MESSAGE);
  expect(JSON.stringify(second)).toMatch(files);

  run.endInput();
  await expect.poll(leftovers).toEqual([]);
});

test('a login that only Cursor itself can find is one', async () => {
  const { install, home } = scratch();
  install('cursor-agent', CLI);
  expect(await new CursorMaestro().detect()).toMatchObject({ ready: false });
  writeFileSync(join(home, 'keychain'), '');
  expect(await new CursorMaestro().detect()).toMatchObject({ ready: true });
});

test('what the settings call a login of Gemini CLI is one for a mission too', async () => {
  const { install, home } = scratch();
  install('gemini', '');
  mkdirSync(join(home, '.gemini'));
  writeFileSync(join(home, '.gemini/google_accounts.json'), '{"active":null,"old":["dana@example.com"]}');
  expect(await new GeminiMaestro().detect()).toMatchObject({ ready: false });
  writeFileSync(join(home, '.gemini/settings.json'), '{"security":{"auth":{"selectedType":"oauth-personal"}}}');
  expect(await new GeminiMaestro().detect()).toMatchObject({ ready: true });
});
