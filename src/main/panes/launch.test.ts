import { execFileSync } from 'node:child_process';
import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { preTrust } from './cliSupport.ts';
import { buildEnv, gitEnv, preTrustCodexFolder, preTrustFolder } from './launch.ts';

let home: string;
beforeEach(() => (home = mkdtempSync(join(tmpdir(), 'evu-trust-'))));
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

test('folders that are opened together are all trusted, through a link to the file', async () => {
  await preTrustFolder('/a', home); // without a file there is nothing to do
  const real = join(home, 'dotfiles.json');
  writeFileSync(real, '{"theme":"dark"}');
  symlinkSync(real, join(home, '.claude.json'));
  await Promise.all(['/a', '/b', '/c', '/d', '__proto__'].map((folder) => preTrustFolder(folder, home)));
  const { theme, projects } = JSON.parse(readFileSync(real, 'utf8')) as { theme: string; projects: object };
  expect(theme).toBe('dark');
  expect(Object.keys(projects)).toEqual(['/a', '/b', '/c', '/d', '__proto__']);
  expect(lstatSync(join(home, '.claude.json')).isSymbolicLink()).toBe(true);
});

test('what a running Claude Code writes under its lock is neither lost nor lets the trust be lost', async () => {
  const file = join(home, '.claude.json');
  writeFileSync(file, '{}');
  mkdirSync(`${file}.lock`);
  const trusting = preTrustFolder('/a', home);
  for (let i = 0; i < 10; i++) await preTrustFolder('/b', join(home, 'other')); // one that doesn't wait is done by then
  writeFileSync(file, '{"theme":"dark"}');
  rmSync(`${file}.lock`, { recursive: true });
  await trusting;
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ theme: 'dark', projects: { '/a': {} } });
});

test.each([
  ['model = "x"\n\n\n', true],
  ['', true],
  ['[projects."/other"]\ntrust_level = "trusted"\n', true],
  ['note = """\n[projects."/w"]\n"""\n', true],
  ['[projects."/w"]\ntrust_level = "untrusted"\n', false],
  ["[projects.'/w']\n", false],
  ['[ projects . "\\u002fw" ] # mine\n', false],
  ['[projects]\n"/w" = { trust_level = "trusted" }\n', false],
  ['projects = { "/w" = { trust_level = "trusted" } }\n', false],
  ['broken """', false],
])('Codex: %j gets an entry: %s', async (before, isAdded) => {
  mkdirSync(join(home, '.codex'));
  const file = join(home, '.codex/config.toml');
  writeFileSync(file, before);
  await preTrustCodexFolder('/w', join(home, '.codex'));
  await preTrustCodexFolder('/w', join(home, '.codex'));
  const entry = '\n\n[projects."/w"]\ntrust_level = "trusted"\n';
  expect(readFileSync(file, 'utf8')).toBe(isAdded ? before.replace(/\n+$/, '') + entry : before);
});

test('the extra variables win, except for empty ones', () => {
  vi.stubEnv('KEPT', 'inherited');
  vi.stubEnv('GONE', 'inherited');
  const env = buildEnv({ TERM: 'x' }, ['GONE', 'BACK'], { KEPT: '', BACK: 'extra' });
  vi.unstubAllEnvs();
  expect(env).toMatchObject({ KEPT: 'inherited', TERM: 'x', BACK: 'extra' });
  expect(env).not.toHaveProperty('GONE');
});

test('Codex after its login: the file is made, and names a linked folder also by its real path', async () => {
  vi.stubEnv('CODEX_HOME', home);
  symlinkSync(home, join(home, 'link'));
  await preTrust('codex', join(home, 'link'));
  expect(readFileSync(join(home, 'config.toml'), 'utf8')).toContain(`[projects."${realpathSync(home)}"]`);
  expect(lstatSync(join(home, 'config.toml')).mode.toString(8)).toBe('100600');
});

test.each([
  ['/evu.AppImage', undefined],
  ['', '/srv/app'],
])("no program takes our AppImage for its own, and the person's variables stay: %j", (image, folder) => {
  vi.stubEnv('APPIMAGE', image);
  vi.stubEnv('APPDIR', '/srv/app');
  const { APPIMAGE, APPDIR } = buildEnv({});
  vi.unstubAllEnvs();
  expect([APPIMAGE || undefined, APPDIR]).toEqual([undefined, folder]);
});

test("git's author is handed on, where no variable names one, and how it stores files", async () => {
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(home, 'git'));
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1');
  writeFileSync(
    join(home, 'git'),
    '[user]\nname = Dana\nemail = dana@example.com\n[filter "lfs"]\nclean = git-lfs clean -- %f\nrequired\n[http]\nextraHeader = Key\n',
  );
  execFileSync('git', ['init', '-q', home]);
  execFileSync('git', ['-C', home, 'config', 'safe.directory', '*']); // only the person may say so
  expect(await gitEnv(home, { GIT_AUTHOR_NAME: 'Other', GIT_CONFIG_COUNT: '1' })).toEqual({
    GIT_AUTHOR_EMAIL: 'dana@example.com',
    GIT_COMMITTER_NAME: 'Dana',
    GIT_COMMITTER_EMAIL: 'dana@example.com',
    GIT_CONFIG_COUNT: '3',
    GIT_CONFIG_KEY_1: 'filter.lfs.clean',
    GIT_CONFIG_VALUE_1: 'export GIT_CONFIG_COUNT=3; git-lfs clean -- %f',
    GIT_CONFIG_KEY_2: 'filter.lfs.required',
    GIT_CONFIG_VALUE_2: 'true',
  });
});
