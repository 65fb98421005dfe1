import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { watchFiles } from './watchFiles.ts';

test('a file is heard of as it comes, also in folders that were not there, and its neighbours are not', async () => {
  const root = mkdtempSync(join(tmpdir(), 'evu-watch-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const program = join(root, 'global/bin/claude');
  const login = join(root, 'login.json');
  let heard = 0;
  const stop = watchFiles(
    () => [program, login],
    () => heard++,
  );
  onTestFinished(stop);
  const hears = async (change: () => void) => {
    const before = heard;
    change();
    await expect.poll(() => heard).toBeGreaterThan(before);
  };
  await hears(() => mkdirSync(join(root, 'global/bin'), { recursive: true }));
  await hears(() => writeFileSync(program, ''));
  await hears(() => rmSync(join(root, 'global'), { recursive: true }));
  const before = heard;
  writeFileSync(join(root, 'other.json'), '');
  await hears(() => writeFileSync(login, ''));
  expect(heard).toBe(before + 1);
});
