import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FAKE_EMAIL, fakeLogin, installFakeClis } from '../../../test/peers/fakeCli/install.ts';
import { detectClis, traceClis } from './detect.ts';
import { jwtPayload, readinessFor } from './logins.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'evu-detect-'));
  vi.stubEnv('HOME', home);
  const keys = 'OPENAI_API_KEY GEMINI_API_KEY XAI_API_KEY CURSOR_API_KEY';
  const homes = 'CODEX_HOME GEMINI_CLI_HOME GROK_HOME CURSOR_CONFIG_DIR XDG_CONFIG_HOME';
  for (const name of `${keys} ${homes}`.split(' ')) vi.stubEnv(name, undefined);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const write = (path: string, content: unknown) => {
  mkdirSync(join(home, path, '..'), { recursive: true });
  writeFileSync(join(home, path), typeof content === 'string' ? content : JSON.stringify(content), { mode: 0o755 });
};

test('finds the CLIs of this machine with their versions and accounts', async () => {
  const bin = join(home, 'bin');
  installFakeClis(bin, ['claude', 'codex', 'gemini']);
  write('early/claude/folder', '');
  write('bin/grok', `#!/bin/sh\necho '${'x'.repeat(80)}'\necho second line\n`);
  write('bin/cursor-agent', '#!/bin/sh\necho 1.0\nexit 3\n');
  vi.stubEnv('PATH', [join(home, 'early'), bin, '/bin'].join(delimiter));
  fakeLogin(home, 'claude', 'wizard');
  fakeLogin(home, 'codex', 'in');

  const ready = { installed: true, loggedIn: true, needsSetup: false, setupHint: null };
  expect(await detectClis({ geminiApiKey: 'key' })).toMatchObject([
    {
      ...ready,
      adapter: 'claude',
      version: '2.4.0 (Claude Code)',
      path: join(bin, 'claude'),
      needsSetup: true,
      setupHint: expect.stringMatching(/^Authenticated, but the CLI's first-run wizard was not completed/),
      accountLabel: FAKE_EMAIL,
    },
    { ...ready, adapter: 'codex', accountLabel: `${FAKE_EMAIL} · plus` },
    { ...ready, adapter: 'gemini', accountLabel: 'API key (settings)' },
    { adapter: 'grok', installed: true, version: 'x'.repeat(60), loggedIn: false, needsSetup: true },
    { adapter: 'cursor', installed: true, version: null },
    { adapter: 'shell', installed: true, loggedIn: null, needsSetup: false, setupHint: null, accountLabel: null },
  ]);
  vi.stubEnv('PATH', '');
  expect((await detectClis()).map(({ installed }) => installed)).toEqual(Array(6).fill(false));
});

test('the advice names a command that the terminal of the person finds', async () => {
  const bin = join(home, 'my tools/bin');
  installFakeClis(bin, ['claude', 'codex']);
  vi.stubEnv('PATH', [bin, '/bin'].join(delimiter));
  const advice = async (terminalPath: string) =>
    (await detectClis({}, terminalPath)).slice(0, 2).map(({ setupHint }) => /`(.+)`/.exec(setupHint!)?.[1]);
  expect(await advice(bin)).toEqual(['claude', 'codex login']);
  expect(await advice(home)).toEqual(['~/my\\ tools/bin/claude', '~/my\\ tools/bin/codex login']);
});

test('the trace changes with a new login, program or version, and with nothing else', async () => {
  const bin = join(home, 'bin');
  installFakeClis(bin, ['claude']);
  vi.stubEnv('PATH', [bin, '/bin'].join(delimiter));
  const traces = [await traceClis()];
  write('.claude/projects/x.jsonl', '');
  expect(await traceClis()).toBe(traces[0]);
  for (const change of [
    () => fakeLogin(home, 'claude', 'in'),
    () => installFakeClis(bin, ['claude']),
    () => installFakeClis(bin, ['codex']),
  ]) {
    change();
    traces.push(await traceClis());
  }
  traces.push(await traceClis({ openaiApiKey: 'key' }));
  expect(new Set(traces).size).toBe(traces.length);
});

const claude = (oauthAccount: object) => ({ '.claude.json': { oauthAccount, hasCompletedOnboarding: true } });

const PROVIDER = 'model_provider = "acme"\n[model_providers.acme]\nname = "Acme"\nenv_key = "ACME_KEY"\n';

test.each<[string, Parameters<typeof readinessFor>[0], Record<string, unknown>, Record<string, string>, string | null]>(
  [
    ['an e-mail and a plan', 'claude', claude({ emailAddress: 'a@b', subscriptionType: 'max' }), {}, 'a@b · max'],
    ['an organisation only', 'claude', claude({ organizationName: 'Acme' }), {}, 'Acme'],
    ['a token that is none', 'codex', { '.codex/auth.json': { tokens: { id_token: 'x.y' } } }, {}, null],
    ['a key in the login file', 'codex', { '.codex/auth.json': { OPENAI_API_KEY: 'k' } }, {}, 'API key'],
    ['a key in the environment', 'codex', { '.codex/auth.json': '{' }, { OPENAI_API_KEY: 'k' }, 'API key (env)'],
    ["a company's provider", 'codex', { '.codex/config.toml': PROVIDER }, {}, 'Acme'],
    ['a chosen method', 'gemini', { '.gemini/settings.json': { security: { auth: { selectedType: 'v' } } } }, {}, 'v'],
    ['a home elsewhere', 'codex', { 'x/auth.json': {} }, { CODEX_HOME: '~/x' }, null],
    ['a home elsewhere', 'gemini', { 'x/.gemini/oauth_creds.json': {} }, { GEMINI_CLI_HOME: '~/x' }, null],
    ['a blank folder variable', 'grok', { '.grok/auth.json': {} }, { GROK_HOME: ' ' }, null],
    [
      'a token in the home folder',
      'cursor',
      { '.cursor/auth.json': { accessToken: 't' } },
      { CURSOR_CONFIG_DIR: '/x' },
      null,
    ],
  ],
)('%s makes %s ready', async (_, adapter, files, env, accountLabel) => {
  for (const [path, content] of Object.entries(files)) write(path, content);
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value.replace('~', home));
  expect(await readinessFor(adapter, { OPENAI_API_KEY: ' ' })).toEqual({
    loggedIn: true,
    needsSetup: false,
    setupHint: null,
    accountLabel,
  });
});

test('a token payload that is no object is none', () => {
  const token = (payload: string) => `h.${Buffer.from(payload).toString('base64url')}.s`;
  expect([token('{"a":"é?"}'), token('null'), token('5'), 'h', null].map(jwtPayload)).toEqual([
    { a: 'é?' },
    null,
    null,
    null,
    null,
  ]);
});
