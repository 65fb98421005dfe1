import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { parse as parseWithComments } from 'jsonc-parser';
import { parse } from 'smol-toml';
import { expect, onTestFinished, test } from 'vitest';
import { codexExecKeyEnv, codexPaneKeyArgs, codexRoute } from './codexAccess.ts';
import { geminiTrustEnv } from './geminiConfig.ts';
import { prepareGeminiHome } from './homes/geminiHome.ts';

const homeWith = (files: Record<string, string>) => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'vendor-')));
  onTestFinished(() => rmSync(home, { recursive: true }));
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(home, name)), { recursive: true });
    writeFileSync(join(home, name), text);
  }
  return home;
};

test.each([
  ['nothing else', {}, true],
  ['a provider in a profile', { 'config.toml': '[profiles.a]\nmodel_provider = "azure"' }, true],
  ['a login', { 'auth.json': '{}' }, false],
  ['a login in the keyring', { 'config.toml': 'cli_auth_credentials_store = "keyring"' }, false],
  ['another provider', { 'config.toml': 'model_provider = "azure"' }, false],
])('Codex with a key and %s', async (_, files, usesKey) => {
  const env = { CODEX_HOME: homeWith(files), OPENAI_API_KEY: 'sk-secret' };
  expect(await codexExecKeyEnv(env)).toEqual(usesKey ? { CODEX_API_KEY: 'sk-secret' } : {});
  const args = (await codexPaneKeyArgs(env)).join(' ');
  expect(args.includes('env_key="OPENAI_API_KEY"')).toBe(usesKey);
  expect(args).not.toContain('sk-secret');
});

test("without the user's settings, Codex still goes through their gateway, and no secret shows in its arguments", async () => {
  const config = `model = "x"
openai_base_url = "https://gate/v1"
model_provider = "my.gate"
[mcp_servers.notes]
command = "notes"
[model_providers.other]
base_url = "https://other"
[model_providers."my.gate"]
base_url = "https://gate"
stream_max_retries = 2
experimental_bearer_token = "secret-1"
http_headers = { "X-Team" = "secret-2" }
auth = { command = "login", args = ["--now"] }
`;
  const { args, env } = await codexRoute({ CODEX_HOME: homeWith({ 'config.toml': config }) });
  const settings = args.filter((arg) => arg !== '-c').join('\n');
  const hidden = Object.fromEntries(Object.entries(env).map(([name, value]) => [value, name]));
  expect(parse(settings)).toEqual({
    openai_base_url: 'https://gate/v1',
    model_provider: 'my.gate',
    model_providers: {
      'my.gate': {
        base_url: 'https://gate',
        stream_max_retries: 2,
        env_key: hidden['secret-1'],
        env_http_headers: { 'X-Team': hidden['secret-2'] },
        auth: { command: 'login', args: ['--now'] },
      },
    },
  });
  expect(settings).not.toContain('secret');
  const damaged = codexRoute({ CODEX_HOME: homeWith({ 'config.toml': 'openai_base_url = ' }) });
  await expect(damaged).rejects.toThrow('config.toml');
});

test.each([
  [{}, true],
  [{ '/a': 'DO_NOT_TRUST' }, false],
  [{ '/a': 'DO_NOT_TRUST', '/a/shop/src': 'TRUST_PARENT' }, true],
  [{ '/a': 'TRUST_FOLDER', '/a/shop': 'DO_NOT_TRUST' }, false],
  [{ '/a/sh': 'DO_NOT_TRUST' }, true],
])('Gemini CLI with the rules %j trusts /a/shop: %s', async (rules, isTrusted) => {
  const env = { GEMINI_CLI_HOME: homeWith({ '.gemini/trustedFolders.json': JSON.stringify(rules) }) };
  expect(await geminiTrustEnv('/a/shop', env)).toEqual(isTrusted ? { GEMINI_CLI_TRUST_WORKSPACE: 'true' } : {});
});

test.each([
  ['none', '.gemini/x', '', {}],
  [
    'some',
    '.gemini/settings.json',
    '{\n  // mine\n  "ui": { "theme": "Dark" },\n  "mcpServers": { "notes": { "command": "notes" } }\n}\n',
    { mcpServers: { notes: { command: 'notes' } } },
  ],
])(
  'what the person sets in a pane of Gemini CLI goes to their settings, and nothing of ours: %s',
  async (_, name, text, kept) => {
    const home = homeWith({ [name]: text });
    const server = { command: 'relay', args: [], env: { TOKEN: 'secret' } };
    const env = { GEMINI_CLI_HOME: home, GEMINI_API_KEY: 'k' };
    const { dir, cleanup } = await prepareGeminiHome({ label: 'test', parentDir: home, servers: { evu: server }, env });
    const file = join(dir, '.gemini/settings.json');
    const given = JSON.parse(readFileSync(file, 'utf8'));
    given.mcpServers.evu.trust = true;
    writeFileSync(file, JSON.stringify({ ...given, ui: { theme: 'Ayu' }, general: { vimMode: true } }));
    expect(await cleanup()).toBe('gone');
    const now = readFileSync(join(home, '.gemini/settings.json'), 'utf8');
    expect(parseWithComments(now)).toEqual({ ...kept, ui: { theme: 'Ayu' }, general: { vimMode: true } });
    expect(now.includes('// mine')).toBe(text.includes('// mine'));
  },
);

test('Gemini CLI reads a project from beside it, and leaves no session of that behind', async () => {
  const home = homeWith({ '.gemini/settings.json': '{}' });
  const env = { GEMINI_CLI_HOME: home };
  const { dir, cleanup } = await prepareGeminiHome({
    label: 'test',
    parentDir: home,
    project: '/a,b',
    servers: {},
    env,
  });
  expect(JSON.parse(readFileSync(join(dir, '.gemini/settings.json'), 'utf8'))).toMatchObject({
    context: { includeDirectories: ['/a,b'] },
  });
  expect(readdirSync(dir).toSorted()).toEqual(['.env', '.evu-private-dir.json', '.gemini', 'ignored.mjs', 'start']);
  mkdirSync(join(dir, '.gemini/tmp'));
  await cleanup();
  expect(readdirSync(home, { recursive: true })).toEqual(['.gemini', '.gemini/settings.json']);
});

test("a home for Gemini CLI joins the user's settings with ours, and gives only the sessions back", async () => {
  const own =
    '// mine\n{ "mcpServers": { "docs": { "url": "https://a//b" } }, /* too */ "tools": { "exclude": ["web"] } }';
  const home = homeWith({ '.gemini/settings.json': own });
  const { dir, cleanup } = await prepareGeminiHome({
    label: 'test',
    parentDir: home,
    servers: { evu: { command: 'relay', args: [], env: {} } },
    excludedTools: ['write_file'],
    env: { GEMINI_CLI_HOME: home, GEMINI_API_KEY: 'key' },
  });
  expect(JSON.parse(readFileSync(join(dir, '.gemini/settings.json'), 'utf8'))).toMatchObject({
    mcpServers: { docs: { url: 'https://a//b' }, evu: { command: 'relay', timeout: 660_000 } },
    tools: { exclude: ['web', 'write_file'] },
    security: { auth: { selectedType: 'gemini-api-key' } },
  });
  writeFileSync(join(dir, '.gemini/tmp/session'), '');
  await cleanup();
  expect(readdirSync(home, { recursive: true, encoding: 'utf8' }).toSorted()).toEqual(
    ['', '/history', '/settings.json', '/tmp', '/tmp/session'].map((name) => `.gemini${name}`),
  );
  expect(readFileSync(join(home, '.gemini/settings.json'), 'utf8')).toBe(own);
});
