import { mkdir, mkdtemp, readFile, readdir, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { MAX_ATTACHMENT_BYTES } from '@halvek/shared/domain/attachment';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testState } from '../testing.ts';
import { isDeniedAttachmentSource } from './denied.ts';
import { mimeOf, sanitizeFileName } from './fileName.ts';
import { speakPortuguese } from '../testLanguage.ts';

speakPortuguese();

let root: string;
beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), 'evu-attachments-'));
});
afterEach(() => rm(root, { recursive: true }));

const setUp = () => {
  const folder = path.join(root, 'store');
  const { attachments } = testState({}, { folders: { attachments: folder } }).state;
  return { attachments, folder };
};
const base64 = (text: string) => Buffer.from(text).toString('base64');

test('files of one name that arrive together are all kept', async () => {
  const { attachments, folder } = setUp();
  const saved = await Promise.all(
    ['1', '2', '3'].map((text) => attachments.saveData('m1', '../../a.TXT', base64(text))),
  );
  expect(saved.map(({ name }) => name).toSorted()).toEqual(['a (2).TXT', 'a (3).TXT', 'a.TXT']);
  expect(saved[0]).toMatchObject({ size: 1, mime: 'text/plain' });
  expect(await Promise.all(saved.map((file) => readFile(file.path, 'utf8')))).toEqual(['1', '2', '3']);
  expect(saved.map((file) => path.dirname(file.path))).toEqual(Array(3).fill(path.join(folder, 'm1')));
});

test("chosen files are copied; a deleted mission takes its copies with it, not the user's files", async () => {
  const { attachments, folder } = setUp();
  const source = path.join(root, 'notes.md');
  await writeFile(source, 'hello');
  const dialog = { chooseFiles: async () => [source] };
  expect(await attachments.pickFiles(null, 'm1')).toEqual([]);
  const [copy] = await attachments.pickFiles(dialog, 'm1');
  expect(copy).toEqual({ path: path.join(folder, 'm1/notes.md'), name: 'notes.md', size: 5, mime: 'text/markdown' });
  await attachments.pickFiles(dialog);
  vi.stubEnv('GEMINI_CLI_HOME', root);
  const handedOver = path.join(root, '.gemini/tmp/shop/evu-files');
  for (const name of ['m1', 'm2']) await mkdir(path.join(handedOver, name), { recursive: true });
  await attachments.removeMissionDir('m1');
  for (const noMission of ['..', '', 'unassigned']) await attachments.removeMissionDir(noMission);
  expect(await readdir(folder)).toEqual(['unassigned']);
  expect(await readdir(handedOver)).toEqual(['m2']);
  expect(await readFile(source, 'utf8')).toBe('hello');
});

test('50 MB are accepted and one byte more is refused, without a trace', async () => {
  const { attachments, folder } = setUp();
  const source = path.join(root, 'big.zip');
  await writeFile(source, '');
  const pick = async (size: number) => {
    await truncate(source, size);
    return attachments.pickFiles({ chooseFiles: async () => [source] }, 'm1');
  };
  const refusal = '"big.zip" tem 50.0 MB — o limite por anexo é 50 MB.';
  await expect(pick(MAX_ATTACHMENT_BYTES + 1)).rejects.toThrow(refusal);
  const bytes = Buffer.alloc(MAX_ATTACHMENT_BYTES + 1);
  await expect(attachments.saveData('m1', 'big.zip', bytes.toString('base64'))).rejects.toThrow(refusal);
  await expect(readdir(folder)).rejects.toThrow('ENOENT');
  expect(await pick(MAX_ATTACHMENT_BYTES)).toMatchObject([{ size: MAX_ATTACHMENT_BYTES }]);
  const full = bytes.subarray(1).toString('base64');
  expect(await attachments.saveData('m1', 'big.zip', full)).toMatchObject({ name: 'big (2).zip' });
});

test.each([
  ['../../etc/passwd', 'passwd'],
  ['..', '_'],
  ['', 'anexo'],
  [' a:b?.png ', 'a_b_.png'],
  ['x'.repeat(196) + '.pdf', 'x'.repeat(116) + '.pdf'],
  ['x'.repeat(180) + '.' + 'y'.repeat(19), 'x'.repeat(120)],
])('%j is stored as %j', (given, stored) => expect(sanitizeFileName(given)).toBe(stored));

test('a type is told from the extension in any case', () =>
  expect(['.PDF', '.constructor', ''].map(mimeOf)).toEqual([
    'application/pdf',
    'application/octet-stream',
    'application/octet-stream',
  ]));

test.each([
  [true, ['/home/me/.SSH/config', 'C:\\Users\\me\\.aws\\x', '/a/id_ed25519.pub', '/a/.env', '/a/.env.local']],
  [true, ['/a/server.PEM', '/a/.npmrc', '/a/Credentials']],
  [false, ['/a/my.env', '/a/env.txt', '/a/.environment', '/a/credentials/report.png', '/a/keys.txt', '/']],
])('agents may attach a file: denied is %s', (denied, files) =>
  expect(files.filter((file) => isDeniedAttachmentSource(file) !== denied)).toEqual([]),
);
