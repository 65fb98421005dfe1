import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { writeSecretFileAtomic, writeSecretFilesAtomic } from './secretFile.ts';

test('files that belong together are all written, or none', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-secret-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = path.join(folder, 'a');
  await writeSecretFileAtomic(file, 'old');
  const both = writeSecretFilesAtomic([
    [file, 'new'],
    [path.join(folder, 'missing/b'), 'new'],
  ]);
  await expect(both).rejects.toThrow('ENOENT');
  expect([readdirSync(folder), readFileSync(file, 'utf8')]).toEqual([['a'], 'old']);
});
