import { rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { testTools } from '../../mcp/kit/testing.ts';
import { testRepository } from '../../project/testRepository.ts';
import { projectFileTools } from './projectFiles.ts';

const KEY = 'the-persons-key';

/** A project with keys wherever people leave them, and links to them. */
const project = () => {
  const { root, write, git } = testRepository();
  for (const file of ['../beside.txt', '../shop-2/a.txt', '.env', 'deploy/.npmrc', 'Server.PEM', 'config/local.json'])
    write(file, KEY);
  write('.gitignore', '/config/local.json\nnode_modules/\n');
  write('node_modules/cart/index.js', KEY);
  write('src/Cart.ts', 'export const price = 3;\r\n// A refund: see the README\r\n');
  write('logo.png', 'PNG\0refund');
  const links = { 'out.txt': '../beside.txt', up: '..', 'notes.txt': '.env', local: 'config', own: 'src' };
  for (const [name, target] of Object.entries(links)) symlinkSync(target, path.join(root, name));
  const { call } = testTools(projectFileTools(() => root));
  const read = (file = '', fromLine = 1) => call('project_read', { path: file, fromLine }).catch(String);
  const search = (text: string, folder = '') => call('project_search', { text, path: folder }).catch(String);
  return { root, write, git, read, search };
};

test('the assistant reads, lists and searches the project, with or without git', async () => {
  const { root, write, git, read, search } = project();
  git('config', 'grep.column', 'true');
  const text = 'export const price = 3;\r\n// A refund: see the README\r\n';
  const entries = ['config/', 'deploy/', 'local/', 'own/', 'src/', '.gitignore', 'logo.png', 'notes.txt', 'README.md'];
  const see = async () => {
    expect(await read()).toEqual({ ok: true, entries });
    for (const file of ['own/Cart.ts', path.join(root, 'src/Cart.ts')])
      expect(await read(file)).toEqual({ ok: true, text });
    for (const folder of ['', 'own'])
      expect(await search('REFUND', folder)).toEqual({
        ok: true,
        matches: ['src/Cart.ts:2: // A refund: see the README'],
      });
    expect(await search('nowhere')).toEqual({ ok: true, matches: [] });
  };
  await see();
  expect(await read('config')).toEqual({ ok: true, entries: [] });

  rmSync(path.join(root, '.git'), { recursive: true });
  await see();
  write('../.gitignore', '*'); // the home folder, with a repository for its settings
  git('-C', '..', 'init', '-q');
  await see();
});

test('it is told no secret, and nothing from elsewhere', async () => {
  const { read, search } = project();
  const files = [
    '../beside.txt',
    '../shop-2/a.txt',
    'src/../../beside.txt',
    '%2e%2e/beside.txt',
    'out.txt',
    'up/beside.txt',
  ];
  files.push('.env', '.ENV', 'notes.txt', 'deploy/.npmrc', 'Server.PEM', 'config/local.json', 'local/local.json');
  files.push('.git/config', '/etc/passwd', 'logo.png');
  const answers = await Promise.all(files.map(async (file) => [file, await read(file)] as const));
  expect(answers.filter(([, answer]) => typeof answer !== 'string' && answer['ok'])).toEqual([]);
  for (const folder of ['', 'config', 'src']) expect(await search(KEY, folder)).toEqual({ ok: true, matches: [] });
});

test('a file that only sounds like a secret is one until git tracks it', async () => {
  const { write, git, read, search } = project();
  const files = ['locales/en/auth.json', 'test/credentials.json', 'config/secrets.yml'];
  for (const file of [...files, 'server.key']) write(file, 'Sign in');
  const see = async () => [await search('sign in'), await read('locales/en'), await read(files[0])];
  expect(await see()).toMatchObject([{ matches: [] }, { entries: [] }, { code: 'SECRET' }]);
  git('add', files[0]!, files[1]!, 'server.key');
  const matches = ['locales/en/auth.json:1: Sign in', 'test/credentials.json:1: Sign in'];
  expect(await see()).toMatchObject([{ matches }, { entries: ['auth.json'] }, { text: 'Sign in' }]);
  expect(await read('server.key')).toMatchObject({ code: 'SECRET' });
  write('.gitattributes', '*.json filter=git-crypt\n');
  expect(await read(files[0])).toMatchObject({ code: 'SECRET' });
});

test('it reads and searches what a build has made or npm has installed, though git ignores that', async () => {
  const { write, read, search } = project();
  write('.gitignore', '/build\nnode_modules/\n/private/\n');
  write('build/app.js', 'refund()');
  write('vendor/.gitignore', 'local.json');
  for (const file of ['vendor/local.json', 'private/dist/notes.md']) write(file, KEY);
  expect(await read('build')).toEqual({ ok: true, entries: ['app.js'] });
  expect(await read('build/app.js')).toEqual({ ok: true, text: 'refund()' });
  expect(await search('refund', 'build')).toEqual({ ok: true, matches: ['build/app.js:1: refund()'] });
  for (const file of ['vendor/local.json', 'private/dist/notes.md'])
    expect(await read(file)).toMatchObject({ code: 'IGNORED' });
  for (const folder of ['vendor', 'private/dist']) expect(await search(KEY, folder)).toEqual({ ok: true, matches: [] });
  expect(await search(KEY, 'node_modules/cart')).toMatchObject({ matches: [expect.stringContaining('cart/index.js')] });
});

test('a long file comes in parts, and of too many matches the files are told', async () => {
  const { write, read, search } = project();
  const lines = Array.from({ length: 3000 }, (_, n) => `line ${n + 1} ${'x'.repeat(n === 5 ? 5000 : 0)}`);
  write('long.txt', lines.join('\n'));
  const first = (await read('long.txt')) as Record<string, any>;
  const second = (await read('long.txt', first['nextLine'])) as Record<string, any>;
  expect(second['text'].split('\n')[0]).toBe(lines[first['nextLine'] - 1]);
  expect((await search('line ')) as Record<string, any>).toMatchObject({ more: 2900 });
  write('huge.txt', `${'refund '.repeat(10)}\n`.repeat(20_000));
  expect(await read('huge.txt')).toContain('read cap');
  expect(await search('refund')).toEqual({ ok: true, files: ['huge.txt', 'src/Cart.ts'] });
});
