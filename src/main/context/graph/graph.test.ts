import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testRepository } from '../../project/testRepository.ts';
import { buildFileGraph } from './build.ts';
import { renamedSince } from './renames.ts';
import { extractText } from './fileText.ts';
import { defaultGit, touchedFiles } from './gitPaths.ts';
import { extractSpecifiers, resolveJsImport, resolvePyImport } from './imports.ts';

test('each form of import is found, also after one without names', () => {
  const source = `import './a'\nimport b from "./b"\nexport {\n c } from './c'; require( './d' ); await import('./e')`;
  expect(extractSpecifiers(source, 'typescript')).toEqual(['./a', './b', './c', './d', './e']);
  expect(extractSpecifiers('import os\nfrom os import x\n  from ..util import y', 'python')).toEqual(['..util']);
});

test.each([
  [resolveJsImport, 'src/a.ts', './b.js', 'src/b.ts'],
  [resolveJsImport, 'src/a.ts', '..', 'index.ts'],
  [resolveJsImport, 'src/a.ts', 'b', null],
  [resolvePyImport, 'pkg/mod/x.py', '..util', 'pkg/util/__init__.py'],
  [resolvePyImport, 'pkg/mod/x.py', '.', 'pkg/mod.py'],
])('an import is resolved (%#)', (resolve, from, specifier, target) => {
  expect(resolve(from, specifier, new Set(['src/b.ts', 'index.ts', 'pkg/util/__init__.py', 'pkg/mod.py']))).toBe(
    target,
  );
});

test('an awkward project: a subfolder, with odd names and a link to a device', async () => {
  const { root, git, write } = testRepository();
  write('outside.ts', '');
  write('app/ação.ts', "import './two\\nlines'; import './x'; import './x.js'; import './ação'");
  write('app/two\nlines.ts', '');
  symlinkSync('/dev/zero', join(root, 'app/x.js'));
  git('add', '.');
  git('commit', '-qm', 'Add');
  write('app/ação.ts', "import './x'; import './x.js'; import './ação'");
  write('app/two\nlines.ts', '1');
  git('commit', '-qam', 'Change');

  const app = join(root, 'app');
  const { head, files, edges } = await buildFileGraph(app, defaultGit);
  expect(head).toBe(git('rev-parse', 'HEAD').trim());
  expect(files).toMatchObject([
    { path: 'ação.ts', language: 'typescript', blobHash: git('rev-parse', 'HEAD:app/ação.ts').trim() },
    { path: 'two\nlines.ts', size: 1 },
    { path: 'x.js' },
  ]);
  expect(edges.filter(({ src }) => src === 'ação.ts')).toMatchObject([
    { dst: 'x.js', kind: 'import', weight: 2 },
    { dst: 'two\nlines.ts', kind: 'cochange', weight: 2 },
    { dst: 'x.js', kind: 'cochange', weight: 1 },
  ]);

  git('mv', 'app/ação.ts', 'app/reação.ts');
  write('app/new/deep.ts', '');
  write('outside.ts', '1');
  expect((await touchedFiles(app, defaultGit)).map(({ path }) => path)).toEqual(['reação.ts', 'new/deep.ts']);
});

test('a renamed file is known by each of its former names, unless another file has that name, or it was deleted', async () => {
  const { root, git, commit } = testRepository();
  const move = (from: string, to: string) => {
    git('mv', from, to);
    git('commit', '-qm', 'Move');
  };
  for (const name of ['a', 'b', 'c', 'd', 'e']) commit(`${name}.ts`, `${name}\n`.repeat(9));
  const before = git('rev-parse', 'HEAD').trim();
  move('a.ts', 'a2.ts');
  move('a2.ts', 'a3.ts');
  move('b.ts', 'b2.ts');
  commit('b.ts', 'new');
  move('c.ts', 'c2.ts');
  git('rm', '-q', 'c2.ts');
  git('commit', '-qm', 'Drop');
  move('d.ts', 'd2.ts');
  move('d2.ts', 'd3.ts');
  move('e.ts', 'd2.ts');
  const renamed = async (since: string) => {
    const known = new Set(git('ls-files').trim().split('\n'));
    return Object.fromEntries(await renamedSince(since, { workspacePath: root, known }, defaultGit));
  };
  expect(await renamed(before)).toEqual({ 'a.ts': 'a3.ts', 'a2.ts': 'a3.ts', 'd.ts': 'd3.ts', 'e.ts': 'd2.ts' });
  const after = git('rev-parse', 'HEAD').trim();
  git('switch', '-qc', 'other', before);
  expect(await renamed(after)).toMatchObject({ 'a3.ts': 'a.ts', 'd3.ts': 'd.ts', 'd2.ts': 'e.ts' });
});

test('without a repository the graph is empty', async () => {
  expect(await buildFileGraph(testRepository().parent, defaultGit)).toEqual({ head: null, files: [], edges: [] });
});

test('evidence is read as far as the store keeps it, and only text', async () => {
  const { root, write } = testRepository();
  write('run.LOG', '€'.repeat(70_000));
  write('shot.png', 'picture');
  expect(await extractText(join(root, 'run.LOG'))).toEqual({ body: '€'.repeat(65_536), truncated: true });
  for (const name of ['shot.png', 'gone.md']) expect((await extractText(join(root, name))).body).toBe('');
});
