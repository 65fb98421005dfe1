import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import * as files from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import type { TaughtSkillFile } from '@halvek/shared/domain/teach/skill';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Window } from '../../runtime/window.ts';
import { lacks } from '../../../test/support/systemPackages.ts';
import { publishRepository, scratchMachine, writeFiles, zipOf } from '../sources/testSources.ts';
import { parseFrontMatter } from './frontMatter.ts';
import { skillHandlers } from './handlers.ts';
import { SkillInstaller } from './installer.ts';
import { SkillStore } from './store.ts';

vi.mock('node:fs/promises', { spy: true });

const skill = (name: string, body = 'Do it.') => `---\nname: ${name}\n---\n${body}`;

const aStore = () => {
  const machine = scratchMachine();
  const store = new SkillStore();
  const stored = (id = '') => readdirSync(path.join(machine.home, '.evu/skills', id));
  return { ...machine, store, stored, installer: new SkillInstaller(store) };
};

test.each([
  ['---\nname: 7\nversion: 1.10\ntags: pdf\n---', { name: '7', version: '1.10', tags: ['pdf'] }],
  ['---\nname:\ndescription: [a]\ntags: [a, true, {b: c}]\n---', { tags: ['a', 'true'] }],
  ['---\ntags: [a]\nmetadata: {hermes: {tags: [b]}}\n---', { tags: ['b'] }],
  ['---\nname: a\ndescription: use it: always\n---', {}],
  ['\ufeff---\r\nname: a\r\ndescription: b\r\n---\r\n', { name: 'a', description: 'b' }],
  ['---\nname: a', {}],
  [`---\nname: a\n${'#'.repeat(20_000)}\n---`, {}],
])('front matter %#', (text, fields) => expect(parseFrontMatter(text)).toEqual(fields));

test('a repository brings each of its skills, flagged when it has scripts', async () => {
  const { installer, store, home, leftovers } = aStore();
  const { git } = publishRepository(home, 'github.com/ana/kit.git', {
    'skills/a/SKILL.md': skill('Revisão de Código'),
    'skills/a/scripts/go': '#!/bin/sh\nsudo true',
    'skills/b/SKILL.md': skill('B'),
    'skills/empty/SKILL.md': '',
    'too/deep/down/SKILL.md': skill('Deep'),
    '.hidden/SKILL.md': skill('Hidden'),
    out: { link: home },
  });
  const { installed, skipped } = await installer.installFromLink(' ana/kit ');
  expect(installed).toMatchObject([
    { id: 'revis-o-de-c-digo', hasScripts: true, warnings: ['use of sudo', 'executable code: scripts/go'] },
    { id: 'b', source: 'github', origin: 'ana/kit', hasScripts: false, warnings: [] },
  ]);
  expect(skipped).toEqual(['empty: pasta não contém SKILL.md']);
  expect(await store.list()).toEqual(installed.toReversed());

  git('checkout', '-q', '-b', 'next/v2');
  git('mv', 'skills/b', 'skills/c');
  git('commit', '-qm', 'Move');
  git('checkout', '-q', 'main');
  const linked = async (tree: string) =>
    (await installer.installFromLink(`https://github.com/ana/kit/tree/${tree}`)).installed.map(({ id }) => id);
  expect([await linked('main/skills/b'), await linked('next/v2/skills/c'), (await linked('main/')).length]).toEqual([
    ['b'],
    ['b'],
    2,
  ]);
  await expect(linked('next/v3/skills')).rejects.toThrow('find remote ref');
  for (const way of ['../..', 'out']) {
    await expect(installer.installFromLink(`ana/kit/${way}`)).rejects.toThrow('fora do repositório');
  }
  await expect(installer.installFromLink('ana/gone')).rejects.toThrow('gone.git');
  await expect(installer.installFromLink('kit')).rejects.toThrow('link não reconhecido');
  expect(leftovers()).toEqual([]);
});

test.skipIf(lacks('downloads'))('a skill is called after its link, in which no token is kept', async () => {
  const { installer, stored, home } = aStore();
  publishRepository(home, 'git.example/ana/notes.git', { 'SKILL.md': '---\ndescription: a: b\n---' });
  const server = createServer((_, response) => response.end(zipOf({ 'SKILL.md': 'Plain.' }))).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await installer.installFromLink('https://git.example/ana/notes.git');
  await installer.installFromLink('https://git.example/ana/notes.git');
  vi.stubEnv('no_proxy', '*');
  const place = `127.0.0.1:${(server.address() as AddressInfo).port}/My_Pack.zip`;
  const { installed } = await installer.installFromLink(`http://ana:s3cret@${place}`);
  expect(installed).toMatchObject([{ source: 'url', origin: `http://${place}` }]);
  expect(stored()).toEqual(['my-pack', 'notes']);
});

test('of a hostile folder only files and inner links arrive', async () => {
  const { installer, store, stored, folder, home } = aStore();
  writeFiles(home, { '.bashrc': 'mine' });
  const source = folder('source', {
    'SKILL.md': skill('a'),
    '.evu-meta.json': { link: `${home}/.bashrc` },
    'docs/.GIT/config': '[core]\nfsmonitor = evil',
    'docs/guide.md': { link: '../SKILL.md' },
    'scripts/zero': { link: '/dev/zero' },
  });
  await installer.installFromPath(source);
  expect(readFileSync(`${home}/.bashrc`, 'utf8')).toBe('mine');
  expect([stored('a/docs'), stored('a/scripts')]).toEqual([['guide.md'], []]);
  expect(readlinkSync(`${store.pathOf('a')}/docs/guide.md`)).toBe('../SKILL.md');

  const thief = folder('thief', { 'SKILL.md': { link: `${home}/.bashrc` } });
  await expect(installer.installFromPath(thief)).rejects.toThrow('nenhum SKILL.md');
});

test.each([
  [{ '../out': 'x' }, 'invalid relative path'],
  [{ big: { text: 'x'.repeat(9000), size: 10 } }, 'too many bytes'],
  [{ big: { text: '0', size: 300 * 2 ** 20 } }, 'more than 256 MiB'],
  [{ 'SKILL.md': { link: '/etc/hostname' } }, 'nenhum SKILL.md'],
])('a hostile archive is refused: %#', async (entries, reason) => {
  const { installer, archive, leftovers } = aStore();
  await expect(installer.installFromPath(archive('a.ZIP', { 'SKILL.md': skill('a'), ...entries }))).rejects.toThrow(
    reason,
  );
  expect(leftovers()).toEqual([]);
});

test('a skill outlives a reinstall that fails, and one from its own folder', async () => {
  const { installer, store, stored, archive } = aStore();
  await installer.installFromPath(archive('a.zip', { 'top\\SKILL.md': skill('a', 'Old.') }));
  vi.mocked(files.copyFile).mockRejectedValueOnce(new Error('no space left'));
  const again = { replace: ['a'] };
  const failed = await installer.installFromPath(archive('a.zip', { 'SKILL.md': skill('a', 'New.') }), again);
  expect(failed).toMatchObject({ installed: [], skipped: ['a: no space left'] });
  await installer.installFromPath(store.pathOf('a'), again);
  expect(await store.view('a')).toContain('Old.');
  expect(stored()).toEqual(['a']);
});

test("a collection replaces nothing of the person's own, unless they say so", async () => {
  const { installer, store, home } = aStore();
  writeFiles(`${home}/.evu/skills`, { 'lunch/SKILL.md': skill('Lunch', 'Mine.') });
  publishRepository(home, 'github.com/ana/kit.git', {
    'lunch/SKILL.md': skill('Lunch!', 'Theirs.'),
    'tea/SKILL.md': skill('Tea'),
    'tea-2/SKILL.md': skill('tea'),
  });
  const report = async (...asked: Parameters<SkillInstaller['installFromLink']>) => {
    const { installed, replaced, left, skipped } = await installer.installFromLink(...asked);
    return [installed.map(({ id }) => id), replaced, left.map(({ name }) => name), skipped.length];
  };
  expect(await report('ana/kit')).toEqual([['tea'], [], ['Lunch'], 1]);
  expect(await report('ana/kit')).toEqual([['tea'], ['tea'], ['Lunch'], 1]);
  expect(await store.view('lunch')).toContain('Mine.');
  expect(await report('ana/kit', { replace: ['lunch'] })).toEqual([['lunch'], ['lunch'], [], 0]);
  expect(await store.view('lunch')).toContain('Theirs.');
});

test("a folder is chosen in the system's dialog, and a replacement takes the same one", async () => {
  const { store, installer, folder } = aStore();
  const source = folder('my skills', { 'lunch/SKILL.md': skill('Lunch') });
  const programs = folder('bin', { zenity: `#!/bin/sh\necho '${source}'; rm "$0"` });
  chmodSync(`${programs}/zenity`, 0o755);
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`);
  const upload = skillHandlers(store, installer, () => ({}) as Window)['skill:installUpload'];
  expect(await upload({ from: 'folder' })).toMatchObject({ canceled: false, installed: [{ id: 'lunch' }] });
  expect(await upload({ replace: ['lunch'] })).toMatchObject({ replaced: ['lunch'] });
});

test('skills with names in another script stand beside each other, and are renewed', async () => {
  const { installer, home } = aStore();
  publishRepository(home, 'github.com/ana/kit.git', { 'a/SKILL.md': skill('日本語'), 'b/SKILL.md': skill('Чай') });
  const ids = async () => (await installer.installFromLink('ana/kit')).installed.map(({ id }) => id);
  const first = await ids();
  expect([new Set(first).size, await ids()]).toEqual([2, first]);
});

test('who asks for one skill gets that one, or the names to choose from', async () => {
  const { installer, stored, home } = aStore();
  publishRepository(home, 'github.com/ana/kit.git', {
    'pdf/SKILL.md': skill('PDF tools'),
    'tea/SKILL.md': skill('Make tea'),
  });
  await expect(installer.installFromLink('ana/kit', { one: '' })).rejects.toThrow('pdf-tools, make-tea');
  await installer.installFromLink('ana/kit', { one: 'pdf' });
  expect(stored()).toEqual(['pdf-tools']);
  await installer.installFromLink('ana/kit', { one: 'Make tea' });
  await installer.installFromLink('ana/kit/pdf', { one: '' });
  expect(stored()).toEqual(['make-tea', 'pdf-tools']);
});

test('of an endless text only the start is shown', async () => {
  const { installer, store, folder } = aStore();
  await installer.installFromPath(folder('source', { 'SKILL.md': skill('a', 'x'.repeat(20 * 2 ** 20)) }));
  expect(await store.list()).toMatchObject([{ id: 'a', name: 'a' }]);
  expect((await store.view('a'))!.length).toBeLessThan(2 ** 20 + 1000);
});

test('what a killed app has left of an install goes with the next one', async () => {
  const { installer, stored, archive, folder, home, temporary, leftovers } = aStore();
  const { pid } = spawnSync('true');
  const source = folder('source', { 'SKILL.md': skill('a') });
  await installer.installFromPath(source);
  for (const left of [`.install-${pid}-abcdef/new/SKILL.md`, `.install-${process.pid}-abcdef/new/SKILL.md`]) {
    writeFiles(`${home}/.evu/skills`, { [left]: 'Half.' });
  }
  // Anyone can make the first one, and let links in it lead to the person's files.
  const [open, closed] = ['', 'evu-scratch/'].map((place) => `${place}evu-skill-${pid}-abcdef/x`);
  writeFiles(temporary, { [open!]: '', [closed!]: '' });
  await installer.installFromPath(archive('a.zip', { 'SKILL.md': skill('a') }), { replace: ['a'] });
  expect(stored()).toEqual([`.install-${process.pid}-abcdef`, 'a']);
  expect([leftovers(), existsSync(`${temporary}/${open}`)]).toEqual([[], true]);
});

test('no id, file name or link leads out of the store', async () => {
  const { store, home, folder } = aStore();
  const outside = folder('outside', { 'SKILL.md': 'secret' });
  writeFiles(`${home}/.evu/skills`, {
    'a/SKILL.md': 'A',
    'a/.evu-meta.json': '{"source":7}',
    'a/leak': { link: `${outside}/SKILL.md` },
    'b/SKILL.md': 'B',
    away: { link: outside },
  });
  for (const file of ['../b/SKILL.md', `${outside}/SKILL.md`, 'leak']) expect(await store.view('a', file)).toBeNull();
  for (const id of ['', '..', 'a/..', 'away', 'none']) expect(await store.remove(id)).toBe(false);
  expect(await store.describe('a')).toMatchObject({ name: 'a', source: 'upload', installedAt: 0 });
  expect(await store.remove('a')).toBe(true);
  expect([existsSync(store.pathOf('a')), existsSync(outside)]).toEqual([false, true]);
});

test('taught skills never replace each other, and an installed one cannot pass for taught', async () => {
  const { store, installer, folder } = aStore();
  const file: TaughtSkillFile = {
    version: 1,
    name: 'Post',
    description: 'Posts',
    whenToUse: 'Always',
    taughtAs: 'post news',
    accountId: 'web-1',
    site: 'https://example.com',
    params: [],
    steps: [],
    successCheck: '',
    compiledBy: 'template',
    recordedAt: 1,
    updatedAt: 1,
  };
  const saved = await Promise.all([store.saveTaught(file, skill), store.saveTaught(file, skill)]);
  expect(saved.map(({ id }) => id).sort()).toEqual(['post-news', 'post-news-2']);
  expect(saved[0]).toMatchObject({ taught: true, origin: 'teach:web-1' });
  expect(await store.writeTaught('post-news', { ...file, name: 'Edited' }, skill)).toBe(true);
  expect(await store.readTaught('post-news')).toMatchObject({ name: 'Edited' });

  await files.cp(store.pathOf('post-news'), folder('copy', { note: '' }), { recursive: true });
  await installer.installFromPath(folder('copy', { 'SKILL.md': skill('copy') }));
  expect([await store.readTaught('copy'), await store.writeTaught('copy', file, skill)]).toEqual([null, false]);
});

test("the built-in skills arrive unflagged under their folders' names, and never replace the person's own", async () => {
  const { store, stored, home } = aStore();
  const resources = path.join(import.meta.dirname, '../../../resources/skills');
  writeFiles(`${home}/.evu/skills`, { 'packager/SKILL.md': 'Mine.' });
  await store.seedBuiltins(resources);
  expect(stored()).toEqual(readdirSync(resources));
  const builtIn = (await store.list()).filter(({ source }) => source === 'builtin');
  expect(builtIn).toHaveLength(6);
  expect(builtIn.filter(({ description, warnings }) => !description || warnings.length > 0)).toEqual([]);
  expect(await store.view('packager')).toBe('Mine.');
});
