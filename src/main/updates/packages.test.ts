import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  createPackageInstaller,
  describeFailure,
  readNoNewPrivs,
  resolveInstalledExecutable,
} from './packageInstaller.ts';
import { detachedRelaunchArgv, relaunchOutsideProcessTree } from './relaunchApart.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'evu-packages-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const ask = 'pkexec --disable-internal-agent /bin/sh -c';
test.each([
  ['deb', 'pkexec', false, 'No dpkg found to install app.deb.'],
  ['rpm', 'pkexec', false, 'No rpm package manager found to install app.rpm.'],
  ['deb', 'dpkg', false, 'pkexec is not installed, so the update cannot ask for the administrator password.'],
  [
    'deb',
    'dpkg pkexec',
    true,
    'This window cannot ask for the administrator password (no_new_privs and no systemd-run).',
  ],
  ['deb', 'dpkg pkexec systemd-run', false, ' dpkg -i'],
  ['rpm', 'rpm dnf pkexec systemd-run', false, ' dnf install --nogpgcheck -y'],
  ['rpm', 'rpm dnf pkexec systemd-run', true, `systemd-run --user --wait --pipe --quiet --collect -- ${ask}`],
] as const)('a %s with %s (no new rights: %s)', async (method, commands, noNewPrivs, expected) => {
  let ran = '';
  const installer = createPackageInstaller({
    hasCommand: async (name) => commands.split(' ').includes(name),
    noNewPrivs: () => noNewPrivs,
    run: async (argv) => {
      ran = argv.join(' ');
      return { code: 0, output: '' };
    },
  });
  const result = await installer.install(method, `/d/app.${method}`, '');
  expect(result.ok ? ran : result.message).toContain(expected);
  expect(result.ok).toBe(ran !== '');
});

test('only what was checked is installed, whatever lies there once the password is typed', async () => {
  const [file, installed] = [path.join(folder, 'app.deb'), path.join(folder, 'installed')];
  writeFileSync(path.join(folder, 'dpkg'), `#!/bin/sh\ncat "$2" > '${installed}'\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  const installer = createPackageInstaller({
    hasCommand: async () => true,
    noNewPrivs: () => false,
    run: async ([_pkexec, _option, bin, ...args]) => {
      const { status, stderr } = spawnSync(bin!, args, { encoding: 'utf8' });
      return { code: status, output: stderr };
    },
  });
  const sha512 = createHash('sha512').update('the new version').digest('base64');
  writeFileSync(file, "somebody else's");
  expect(await installer.install('deb', file, sha512)).toMatchObject({ message: expect.stringContaining('changed') });
  expect(existsSync(installed)).toBe(false);
  writeFileSync(file, 'the new version');
  expect(await installer.install('deb', file, sha512)).toEqual({ ok: true });
  expect(readFileSync(installed, 'utf8')).toBe('the new version');
});

test('a package is installed to its end when the app is closed meanwhile', async () => {
  const [file, closed, installed] = ['app.deb', 'closed', 'installed'].map((name) => path.join(folder, name));
  const dpkg = `until [ -e '${closed}' ]; do sleep 0.01; done; echo 'Setting up'; cp "$2" '${installed}'; exit 3`;
  writeFileSync(path.join(folder, 'dpkg'), `#!/bin/sh\n${dpkg}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  writeFileSync(file!, 'the new version');
  const install = async (isOpen: boolean) => {
    const installer = createPackageInstaller({
      hasCommand: async () => true,
      noNewPrivs: () => false,
      run: async ([_pkexec, _option, bin, ...args]) => {
        const child = spawn(bin!, args);
        const ended = once(child, 'exit');
        const output = isOpen ? text(child.stdout) : '';
        if (!isOpen) await Promise.all([child.stdout, child.stderr].map((stream) => once(stream.destroy(), 'close')));
        writeFileSync(closed!, '');
        return { code: (await ended)[0], output: await output };
      },
    });
    return installer.install('deb', file!, createHash('sha512').update('the new version').digest('base64'));
  };
  await install(false);
  expect(readFileSync(installed!, 'utf8')).toBe('the new version');
  expect(await install(true)).toEqual({ ok: false, message: 'dpkg exited with code 3: Setting up' });
});

test('failures name the tool and the end of what it said', () => {
  const output = 'one\ntwo\nthree\nfour\nfive\n';
  expect(describeFailure('dnf', { code: 126, output })).toBe(
    'The administrator password request was dismissed (pkexec exit 126): three four five',
  );
  expect(describeFailure('dnf', { code: 127, output: '' })).toBe('Not authorized to install (pkexec exit 127)');
  expect(describeFailure('dnf', { code: 1, output: '' })).toBe('dnf exited with code 1');
});

test('rights that cannot grow are read from the status of the process', () => {
  expect(['NoNewPrivs:\t1\nX: 0', 'NoNewPrivs:\t0\nX: 1', ''].map(readNoNewPrivs)).toEqual([true, false, false]);
});

test('a package that has moved is found through its launcher', () => {
  const program = path.join(folder, 'new-evu');
  expect(resolveInstalledExecutable('/gone/evu', folder)).toBeNull();
  writeFileSync(program, '');
  symlinkSync(program, path.join(folder, 'evu'));
  expect(resolveInstalledExecutable('/gone/evu', folder)).toBe(program);
  expect(resolveInstalledExecutable(process.execPath, folder)).toBe(process.execPath);
});

test('the new version starts once the old process has gone', async () => {
  const old = spawn('sleep', ['60']);
  const mark = path.join(folder, 'mark');
  const argv = detachedRelaunchArgv({
    pid: old.pid!,
    execPath: '/bin/sh',
    args: ['-c', 'echo "$1" > "$2"', 'sh', 'it is; here', mark],
    env: { HOME: '/h', DISPLAY: ':1', LANG: '', SECRET: 'x' },
  });
  expect(argv.slice(0, argv.indexOf('--'))).toEqual(
    'systemd-run --user --collect --quiet --setenv=DISPLAY=:1 --setenv=HOME=/h'.split(' '),
  );
  const [bin, ...args] = argv.slice(argv.indexOf('--') + 1);
  const waiting = spawn(bin!, args);
  const ended = once(waiting, 'exit');
  expect(await Promise.race([ended, once(old, 'spawn').then(() => 'waits')])).toBe('waits');
  old.kill();
  await ended;
  expect(readFileSync(mark, 'utf8')).toBe('it is; here\n');
});

test.each([0, 1])(
  'the new version is left to the service manager only if its tool ends well: with %d',
  async (code) => {
    writeFileSync(path.join(folder, 'systemd-run'), `#!/bin/sh\nexit ${code}\n`, { mode: 0o755 });
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
    const relaunch = { pid: process.pid, execPath: '/bin/true', args: [], env: {} };
    expect(await relaunchOutsideProcessTree(relaunch)).toBe(code === 0);
  },
);
