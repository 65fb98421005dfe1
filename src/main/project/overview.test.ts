import { join } from 'node:path';
import { expect, test } from 'vitest';
import { overviewOf } from './overview.ts';
import { testRepository } from './testRepository.ts';

test('an overview has the uppermost files and folders, and none that git ignores', async () => {
  const { root, write } = testRepository();
  write('.gitignore', 'vendor/\n');
  write('vendor/lib/a.js', '');
  for (let n = 0; n < 300; n++) write(`src/deep/${n}.ts`, '');
  write('src/app.ts', '');
  const entries = (await overviewOf(root))!;
  expect(entries.toSorted().slice(0, 5)).toEqual(['.gitignore', 'README.md', 'src/', 'src/app.ts', 'src/deep/']);
  expect(entries).toHaveLength(200);
  expect(await overviewOf(join(root, 'vendor/lib'))).toBeUndefined(); // a project that git ignores is not empty
});
