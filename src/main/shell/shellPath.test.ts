import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hydrateShellPath } from './shellPath.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'evu-path-'));
  mkdirSync(join(home, '.cargo/bin'), { recursive: true });
  vi.stubEnv('HOME', home);
  vi.stubEnv('SHELL', '/bin/bash');
  vi.stubEnv('PATH', './bin:/bin::/usr/bin:/bin');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const hydratedPath = async (profile: string, timeoutMs?: number) => {
  writeFileSync(join(home, '.bash_profile'), profile);
  await hydrateShellPath(timeoutMs);
  return process.env.PATH!.split(':').filter((dir) => !/^\/(?:usr\/local|opt\/homebrew)\/bin$/.test(dir));
};

test('takes over what the login shell adds, whatever else it prints, but no relative folder', async () => {
  const profile = 'echo hello; trap "echo bye" EXIT; PATH="node_modules/.bin:/usr/bin:/opt/my tools:.:/bin"\n';
  expect(await hydratedPath(profile)).toEqual(['/bin', '/usr/bin', '/opt/my tools', join(home, '.cargo/bin')]);
});

test.each(['sleep 30 # interactive shells ignore a polite end', 'exit 3'])(
  'does without a shell that says: %s',
  async (profile) => {
    const started = performance.now();
    expect(await hydratedPath(profile, 500)).toEqual(['/bin', '/usr/bin', join(home, '.cargo/bin')]);
    expect(performance.now() - started).toBeLessThan(3000);
  },
);

test("a folder that only the login shell adds is in our PATH, but not in that of the person's terminals", async () => {
  const local = join(home, '.local/bin');
  writeFileSync(join(home, '.bash_profile'), `PATH="${local}:/opt/tools"\n`);
  expect((await hydrateShellPath()).split(':')).toEqual(['/bin', '/usr/bin', '/opt/tools']);
  expect(process.env.PATH!.split(':')).toContain(local);
  expect((await hydrateShellPath()).split(':')).toContain(local); // inherited
});
