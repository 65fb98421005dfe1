import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { aCard, aWorkspace } from '../../state/testing.ts';
import { testBridge } from '../testing.ts';

/** A cloned project with all that a stranger could have put into it. It lies in a folder whose name is skipped. */
const project = async () => {
  const outside = mkdtempSync(path.join(tmpdir(), 'evu-files-'));
  onTestFinished(() => rmSync(outside, { recursive: true }));
  const root = path.join(outside, 'dist');
  const inRoot = (name: string) => path.join(root, name);
  for (const file of ['../x', '.env', '.envrc', '.git/hooks/a', '.GIT/config', 'src/a.ts', 'node_modules/m/a.js']) {
    mkdirSync(path.dirname(inRoot(file)), { recursive: true });
    writeFileSync(inRoot(file), 'old');
  }
  const links = { 'notes.txt': '.env', hooks: '.git/hooks', up: '..', 'x.txt': '../x', gone: '../new', lib: 'src' };
  for (const [name, target] of Object.entries(links)) symlinkSync(target, inRoot(name));
  execFileSync('mkfifo', [inRoot('pipe')]);
  const bridge = await testBridge({ workspaces: [aWorkspace({ path: root })], activeWorkspaceId: 'w1' });
  return {
    ...bridge,
    outside,
    inRoot,
    read: (file: string) => bridge.ask(`GET /api/fs/file?path=${encodeURIComponent(file)}`),
    write: (file: string, content = 'new') => bridge.ask('PUT /api/fs/file', { body: { path: file, content } }),
  };
};

test('nothing outside the project, and none of its secrets, is read or written', async () => {
  const { read, write, outside, inRoot } = await project();
  const refusals = {
    'escapes the workspace root': ['../x', '..%2Fx', '..%252Fx', 'src/../../x'],
    'null byte': ['a%00'],
    'Absolute paths': ['/etc/passwd', 'C:/Windows'],
    'not accessible': [
      '.env',
      '.env.production',
      '.GIT/config',
      '.evu/a',
      'a.PEM',
      'ID_RSA.pub',
      'notes.txt',
      'hooks/a',
    ],
    'resolves outside': ['x.txt', 'up/x'],
    'not a regular file': ['pipe', ''],
  };
  for (const [reason, files] of Object.entries(refusals)) {
    for (const file of files) {
      for (const ask of [read, write])
        expect([file, (await ask(file)).message]).toEqual([file, expect.stringContaining(reason)]);
    }
  }
  for (const file of ['gone', 'gone/a', 'up/deep/a', 'hooks/new']) expect((await write(file)).status).toBe(403);
  expect(readdirSync(outside)).toEqual(['dist', 'x']);
  expect(['../x', '.env', '.git/hooks/a'].map((file) => readFileSync(inRoot(file), 'utf8'))).toEqual([
    'old',
    'old',
    'old',
  ]);
});

test('files are listed, read up to the cap, and written with their folders', async () => {
  const { ask, read, write, inRoot } = await project();
  const tree = async (folder: string) => {
    const { data, message } = await ask(`GET /api/fs/tree?path=${folder}`);
    return message ?? data.entries.map((entry: { type: string; path: string }) => `${entry.type} ${entry.path}`);
  };
  expect(await tree('')).toEqual(['dir hooks', 'dir lib', 'dir src', 'file .envrc', 'file notes.txt']);
  expect(await tree('src/a.ts')).toBe('Directory "src/a.ts" does not exist.');
  await write('lib/new/deeper/b.ts');
  expect(await tree('src//')).toEqual(['dir src/new', 'file src/a.ts']);
  expect((await read('src/new/deeper/b.ts')).data).toMatchObject({ path: 'src/new/deeper/b.ts', content: 'new' });
  writeFileSync(inRoot('large'), Buffer.alloc(2 ** 20 + 1));
  expect((await read('large')).status).toBe(413);
  expect((await read('none')).status).toBe(404);
});

test.runIf(process.platform === 'linux')('a file that the disk has no room for stays as it was', async () => {
  const { write, inRoot } = await project();
  /** To this process, a full disk that can be had without being root. */
  const limitFiles = (size: string) => execFileSync('prlimit', ['--pid', `${process.pid}`, `--fsize=${size}:`]);
  limitFiles('4096');
  onTestFinished(() => void limitFiles('unlimited'));
  expect((await write('src/a.ts', 'x'.repeat(5000))).status).toBe(500);
  expect(readFileSync(inRoot('src/a.ts'), 'utf8')).toBe('old');
});

test('a text is not saved over the file of another project that has become active since it was read', async () => {
  const { read, write, inRoot, state } = await project();
  writeFileSync(inRoot('README.md'), 'of the outer one');
  writeFileSync(inRoot('src/README.md'), 'of the inner one');
  await read('README.md');
  state.workspaces.openWorkspace(inRoot('src'));
  expect(await write('README.md')).toMatchObject({ status: 409, message: expect.stringContaining('Read it again') });
  expect(readFileSync(inRoot('src/README.md'), 'utf8')).toBe('of the inner one');
  await read('README.md');
  expect((await write('README.md')).status).toBe(200);
});

test('changes are announced together, except in skipped folders, and the watch follows the active project', async () => {
  const { hear, inRoot, state } = await project();
  const { heard, next } = await hear();
  for (const file of ['node_modules/m/a.js', 'src/a.ts', '.env', 'src/a.ts']) writeFileSync(inRoot(file), 'new');
  expect(await next('fs:changed')).toEqual({ paths: expect.arrayContaining(['.env', 'src/a.ts']) });
  expect(JSON.stringify(heard.slice(1))).not.toContain('node_modules');

  state.workspaces.openWorkspace(inRoot('src'));
  writeFileSync(inRoot('src/b.ts'), 'new');
  await expect.poll(() => heard.at(-1)!.data).toEqual({ paths: ['b.ts'] });
});

test('evidence is served so that a page among it can do nothing', async () => {
  const { ask, request, inRoot, snapshot } = await project();
  const evidence = (id: string, file: string, mimeType: string) => ({
    id,
    path: inRoot(file),
    mimeType,
    title: id,
    addedBy: 'qa',
    at: 1,
  });
  const attachments = [evidence('page', 'src/a.ts', 'text/html'), evidence('lost', 'none', 'image/png')];
  snapshot.boardCards.push(aCard({ attachments }));
  expect((await ask('GET /api/cards/card1/attachments')).data.attachments).toMatchObject([{ size: 3 }, { size: 0 }]);
  expect((await ask('GET /api/attachments/card1/lost')).status).toBe(404);
  const response = await request('GET /api/attachments/card1/page');
  expect(await response.text()).toBe('old');
  expect(Object.fromEntries(response.headers)).toMatchObject({
    'content-type': 'text/html',
    'content-disposition': 'inline; filename="a.ts"',
    'content-security-policy': 'sandbox',
    'x-content-type-options': 'nosniff',
  });
});
