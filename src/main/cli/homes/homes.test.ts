import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { pidAlive } from '../../../runtime/pidAlive.ts';
import { createConfigDir } from './configDir.ts';
import { prepareCursorHome } from './cursorHome.ts';
import { prepareGrokHome } from './grokHome.ts';
import { PRIVATE_DIR_MARKER } from './marker.ts';
import { createPrivateHome, releaseConfigDir, sweepStaleConfigDirs } from './privateHome.ts';

let root: string;
let said: string[];
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'evu-homes-'));
  mkdirSync(join(root, 'tmp'));
  said = [];
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

const write = (path: string, text: string) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
};
/** As careful programs do: the link in its place is gone afterwards. */
const replace = (path: string, text: string) => {
  writeFileSync(`${path}.new`, text);
  renameSync(`${path}.new`, path);
};
const read = (path: string) => readFileSync(path, 'utf8');
const real = (path: string) => join(root, 'user', path);
const options = () => ({
  servers: { evu: { command: 'relay', args: [], env: {} } },
  inheritUserConfig: true,
  label: 'pane',
  parentDir: join(root, 'tmp'),
  log: (line: string) => said.push(line),
});
const grokHome = (inheritUserConfig = true) =>
  prepareGrokHome({ ...options(), inheritUserConfig, userHome: real('.grok') });
const cursorHome = () => prepareCursorHome({ ...options(), realHome: real(''), env: {} });

test('what a Grok run changes goes back to the user, and nothing of the user is overwritten', async () => {
  for (const name of ['trusted', 'shared', 'edited', 'auth.json']) write(real(`.grok/${name}`), 'before');
  write(real('.grok/config.toml'), 'theme = 1\n');
  const { dir, env, cleanup } = await grokHome();
  const inside = (name: string) => join(dir, name);
  expect(env).toEqual({ GROK_HOME: dir, GROK_AUTH_PATH: real('.grok/auth.json') });
  expect(read(inside('config.toml'))).toMatch(/^theme = 1\n\n\[mcp_servers.evu\]\n/);
  expect(statSync(inside('config.toml')).mode & 0o777).toBe(0o600);
  expect(existsSync(inside('auth.json'))).toBe(false);

  replace(inside('trusted'), 'run');
  writeFileSync(inside('shared'), 'run');
  replace(inside('edited'), 'run');
  writeFileSync(real('.grok/edited'), 'user');
  write(inside('made/deep'), 'run');
  symlinkSync('deep', inside('made/link'));
  write(inside('both/file'), 'run');
  write(real('.grok/both/other'), 'user');
  write(inside('constructor'), 'run');
  execFileSync('mkfifo', [inside('pipe'), inside('made/pipe')]);
  await Promise.all([cleanup(), cleanup(), releaseConfigDir(dir)]);

  expect(existsSync(dir)).toBe(false);
  const texts = ['trusted', 'shared', 'edited', 'made/deep', 'both/other', 'constructor', 'config.toml'];
  expect(texts.map((name) => read(real(`.grok/${name}`)))).toEqual([
    'run',
    'run',
    'user',
    'run',
    'user',
    'run',
    'theme = 1\n',
  ]);
  expect(readlinkSync(real('.grok/made/link'))).toBe('deep');
  const conflicts = readdirSync(real('.grok')).filter((name) => name.includes('.evu-'));
  expect(conflicts.map((name) => name.replace(/-\d{4}-.*Z$/, ''))).toEqual([
    'both.evu-conflict',
    'edited.evu-conflict',
  ]);
  expect(readdirSync(real(`.grok/${conflicts[0]}`))).toEqual(['file']);
  expect(said.toSorted()).toEqual([
    `[grok] ${inside('made/pipe')} is a socket/FIFO/device; not written back`,
    `[grok] ${inside('pipe')} is a socket/FIFO/device; not written back`,
    expect.stringMatching(/^\[grok\] \S+both changed while the session ran .* saved the session's version as /),
    expect.stringMatching(/^\[grok\] \S+edited changed /),
  ]);
});

test('a Grok run without the configuration of the user shares only logins, trust and sessions', async () => {
  write(real('.grok/config.toml'), '[mcp_servers.theirs]\n');
  write(real('.grok/trusted_folders.toml'), 'a');
  const { dir, cleanup } = await grokHome(false);
  expect(readdirSync(dir).toSorted()).toEqual([PRIVATE_DIR_MARKER, 'config.toml', 'sessions', 'trusted_folders.toml']);
  expect(read(join(dir, 'config.toml'))).not.toContain('theirs');
  write(join(dir, 'cache'), 'run');
  write(join(dir, 'sessions/one'), 'run');
  write(join(dir, 'mcp_credentials.json'), 'run');
  await cleanup();
  expect(readdirSync(real('.grok')).toSorted()).toEqual([
    'config.toml',
    'mcp_credentials.json',
    'sessions',
    'trusted_folders.toml',
  ]);
  expect(read(real('.grok/sessions/one'))).toBe('run');
});

test('a Cursor run sees the home of the user, with our servers beside theirs', async () => {
  write(real('.gitconfig'), 'git');
  write(real('.cursor/rules'), 'rules');
  write(real('.cursor/mcp.json'), '{"mcpServers":{"evu":{"command":"old"},"theirs":{"url":"u"}}}');
  const { env, cleanup } = await cursorHome();
  expect(env).toEqual({
    HOME: expect.stringMatching(/evu-pane-cursor-\w{6}\/home$/),
    EVU_REAL_HOME: real(''),
    XDG_CONFIG_HOME: real('.config'),
    CURSOR_CONFIG_DIR: real('.cursor'),
  });
  const inside = (name: string) => join(env.HOME!, name);
  expect([read(inside('.gitconfig')), read(inside('.cursor/rules'))]).toEqual(['git', 'rules']);
  const { mcpServers } = JSON.parse(read(inside('.cursor/mcp.json')));
  expect(mcpServers).toEqual({ evu: { command: 'relay', args: [], env: {} }, theirs: { url: 'u' } });
  replace(inside('.cursor/rules'), 'run');
  await cleanup();
  expect([read(real('.cursor/rules')), read(real('.cursor/mcp.json'))]).toEqual([
    'run',
    expect.stringContaining('old'),
  ]);

  write(real('.cursor/mcp.json'), '{"mcpServers":[]}');
  const second = await cursorHome();
  expect(said).toEqual([
    `[cursor] ${real('.cursor/mcp.json')} is not valid JSON; the pane gets only Evu's MCP servers`,
  ]);
  await second.cleanup();
});

test('a link in the place of a folder is deleted and never followed', async () => {
  write(real('.cursor/rules'), 'rules');
  write(join(root, 'elsewhere/secret'), 'secret');
  const { dir, cleanup } = await cursorHome();
  rmSync(join(dir, 'home/.cursor'), { recursive: true });
  symlinkSync(join(root, 'elsewhere'), join(dir, 'home/.cursor'));
  write(join(dir, 'home/made'), 'run');
  expect(await cleanup()).toBe('gone');
  expect([existsSync(dir), read(join(root, 'elsewhere/secret')), read(real('made'))]).toEqual([false, 'secret', 'run']);
  expect(readdirSync(real('.cursor'))).toEqual(['rules']);
  expect(said).toEqual([expect.stringMatching(/home\/\.cursor is a symlink; skipped its write-back/)]);
});

test('a home that could not be written back waits for the next start, without its secrets', async () => {
  write(real('.cursor/rules'), 'rules');
  const { dir, cleanup } = await cursorHome();
  replace(join(dir, 'home/.cursor/rules'), 'run');
  write(join(dir, 'home/made'), 'run');
  renameSync(real('.cursor'), real('.moved'));
  write(real('.cursor'), 'in the way');
  expect(await cleanup()).toBe('kept');
  expect([existsSync(join(dir, 'home/.cursor/mcp.json')), read(real('made'))]).toEqual([false, 'run']);
  expect(said.at(-1)).toBe(`[cursor] 1 entry could not be written back; kept ${dir} for the next start's sweep`);

  unlinkSync(real('.cursor'));
  renameSync(real('.moved'), real('.cursor'));
  expect(await sweepAsLaterStart()).toEqual({ swept: [], kept: [] }); // still this run's
});

test('nor do secrets stay that lie in the home itself', async () => {
  const { dir, cleanup } = await grokHome();
  write(join(dir, 'made'), 'run');
  write(real('.grok'), 'in the way');
  expect(await cleanup()).toBe('kept');
  expect(readdirSync(dir).toSorted()).toEqual([PRIVATE_DIR_MARKER, 'made']);
});

/** Sweeps as an app would that starts a minute from now. */
const sweepAsLaterStart = (isAlive = (_pid: number) => false) =>
  sweepStaleConfigDirs({
    parentDir: join(root, 'tmp'),
    processStartMs: Date.now() + 60_000,
    isAlive,
    log: (line) => said.push(line),
  });

test('the next start finishes what a killed app has left, and touches no other folder', async () => {
  write(real('.grok/trusted'), 'before');
  const { dir } = await grokHome();
  replace(join(dir, 'trusted'), 'run');
  // A copy stands for the home of another process: this one has its own registered.
  const copyAs = (name: string, change: object) => {
    const copy = join(root, 'tmp', name);
    execFileSync('cp', ['-a', dir, copy]);
    const marker = JSON.parse(read(join(dir, PRIVATE_DIR_MARKER)));
    writeFileSync(join(copy, PRIVATE_DIR_MARKER), JSON.stringify({ ...marker, ...change }));
    return copy;
  };
  const stale = copyAs('evu-pane-grok-stale1', {});
  copyAs('evu-pane-grok-alive1', { pid: 4_000_000 });
  copyAs('evu-pane-grok-later1', { createdAt: Date.now() + 120_000 });
  copyAs('evu-pane-grok-escape', { secrets: ['../../user/.grok/trusted'] });
  copyAs('evu-pane-grok-relativ', {});
  const levels = [{ priv: '', real: 'user/.grok', prefix: '', skip: [] }];
  copyAs('evu-pane-grok-relat1', { levels });
  expect(await sweepAsLaterStart((pid) => pid === 4_000_000)).toEqual({ swept: [stale], kept: [] });
  expect(read(real('.grok/trusted'))).toBe('run');
  expect(readdirSync(join(root, 'tmp'))).toHaveLength(6);
});

test.runIf(process.platform === 'linux')(
  'a killed app is known to be gone though another program has its number, and a running one to be there',
  async () => {
    const make = `import(process.argv[1]).then((marker) => {
      console.log(marker.makeMarkedDir(process.argv[2], marker.newMarker('config')));
      setInterval(() => {}, 1000);
    })`;
    const prefix = join(root, 'tmp/evu-bot-config-');
    const app = spawn(process.execPath, ['-e', make, join(import.meta.dirname, 'marker.ts'), prefix]);
    onTestFinished(() => void app.kill('SIGKILL'));
    const dir = String((await once(app.stdout, 'data'))[0]).trim();
    expect(await sweepAsLaterStart(pidAlive)).toEqual({ swept: [], kept: [] });

    const path = join(dir, PRIVATE_DIR_MARKER);
    writeFileSync(path, JSON.stringify({ ...JSON.parse(read(path)), pid: process.ppid }));
    expect(await sweepAsLaterStart(pidAlive)).toEqual({ swept: [dir], kept: [] });
  },
);

test('a home is known to the next start before anything else is in it', async () => {
  write(real('.grok/trusted'), 'before');
  void createPrivateHome('grok', options(), (dir) => {
    symlinkSync(real('.grok/trusted'), join(dir, 'trusted'));
    return new Promise(() => {}); // killed in the midst of it
  });
  expect(await sweepAsLaterStart()).toMatchObject({ swept: [expect.stringMatching(/evu-pane-grok-\w{6}$/)] });
  expect([readdirSync(join(root, 'tmp')), read(real('.grok/trusted'))]).toEqual([[], 'before']);
});

test('the next start deletes the configuration of a run that a killed app has left', async () => {
  vi.stubEnv('TMPDIR', join(root, 'tmp'));
  const dir = await createConfigDir('evu-maestro-', { 'mcp.json': 'token' });
  expect(statSync(join(dir, 'mcp.json')).mode & 0o777).toBe(0o600);
  expect(await sweepAsLaterStart()).toEqual({ swept: [dir], kept: [] });
  expect(existsSync(dir)).toBe(false);
});

test('a folder is known to the next start for as long as anything is in it', async () => {
  vi.stubEnv('TMPDIR', join(root, 'tmp'));
  const dir = await createConfigDir('evu-bot-', { 'mcp.json': 'token' });
  for (let n = 0; n < 200; n++) write(join(dir, `project/${n}/file`), '');
  const seen = new Set<string>();
  const removed = releaseConfigDir(dir);
  const look = () => {
    try {
      return readdirSync(dir).join();
    } catch {
      return null; // it is gone
    }
  };
  for (let names = look(); names !== null; names = look()) {
    seen.add(names);
    await setImmediate();
  }
  await removed;
  expect(existsSync(dir)).toBe(false);
  expect([...seen].filter((names) => names && !names.includes(PRIVATE_DIR_MARKER))).toEqual([]);
});
