import { mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createShotFile } from './shotFile.ts';

test('screenshots get names of their own in a private folder, and never go through a link', async () => {
  const temporary = mkdtempSync(path.join(tmpdir(), 'shots-'));
  const folder = path.join(temporary, 'evu-shots');
  vi.stubEnv('TMPDIR', temporary);
  vi.stubEnv('HOME', temporary);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(temporary, { recursive: true });
  });
  symlinkSync(temporary, folder);
  const own = `${folder}-${process.getuid!()}`;
  expect(path.dirname(await createShotFile('desktop'))).toBe(own);
  rmSync(own, { recursive: true });
  symlinkSync(temporary, own);
  expect(path.dirname(await createShotFile('desktop'))).toBe(`${temporary}/.evu/evu-shots`);
  rmSync(folder);
  mkdirSync(folder, { mode: 0o755 });
  const files = await Promise.all([createShotFile('desktop'), createShotFile('desktop')]);
  expect([folder, ...new Set(files)].map((made) => statSync(made).mode & 0o777)).toEqual([0o700, 0o600, 0o600]);
});
