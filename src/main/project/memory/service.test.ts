import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testRepository } from '../testRepository.ts';
import { ProjectMemoryHistoryService } from './history.ts';
import { ProjectMemoryService } from './service.ts';

const file = (root: string) => join(root, '.evu/memory/PROJECT.md');

test('a note adds its lines, and leaves all that a person or an older version wrote as and where it is', async () => {
  const { root, write } = testRepository();
  const written = [
    '# Mine',
    'Ask Ada before you change the prices.  ',
    '',
    '## Team',
    'Ana',
    '## Decisões',
    '* Use SQLite  ',
    '',
    '',
    'Why: it is one file.',
    '',
    '### Archived',
    '- Never Java',
    '## Stack',
    '- Node',
    '## Decisions',
    '  - Nested',
    '## decisions',
    '- Other',
  ];
  write('.evu/memory/PROJECT.md', written.join('\r\n'));
  const memory = new ProjectMemoryService(root);
  await memory.note({ section: 'Stack', content: ' React \n\n- Vite' });
  const now = () =>
    readFileSync(file(root), 'utf8')
      .replace(/at .*_/, 'at now_')
      .split('\r\n');
  const stamped = written.toSpliced(3, 0, '_Updated at now_', '').toSpliced(17, 0, '- React', '- Vite');
  expect(now()).toEqual(stamped);
  await memory.note({ section: 'Decisions', content: 'Use WAL', replace: true });
  await memory.note({ section: 'Pitfalls', content: 'x' });
  expect(now()).toEqual(
    stamped
      .flatMap((line) => {
        if (line === '* Use SQLite  ') return [];
        return line === '  - Nested' ? ['- Use WAL'] : [line];
      })
      .concat('', '## Pitfalls', '- x'),
  );
});

test('lines are known whatever their marker', async () => {
  const { root, write } = testRepository();
  write('.evu/memory/PROJECT.md', '## Decisions\n* Use SQLite\n  - Nested\n### Archived\n- Never Java\n');
  const memory = new ProjectMemoryService(root);
  await memory.note({ section: 'Stack', content: 'Node' });
  const { updatedAt, sections } = await memory.readTree();
  expect(Date.parse(updatedAt!)).toBeGreaterThan(0);
  expect(sections[1]).toEqual({ name: 'Decisions', items: ['Use SQLite', '  - Nested'], archived: ['Never Java'] });

  const quoted = { section: 'Decisions', content: '* Use SQLite' };
  await memory.archive(quoted);
  expect((await memory.readTree()).sections[1]).toMatchObject({
    items: ['  - Nested'],
    archived: ['Never Java', 'Use SQLite'],
  });
  expect(await memory.forget(quoted)).toEqual({ ok: true, removed: 1 });
});

test('recent lines make way, archived ones stay until they are forgotten', async () => {
  const { root } = testRepository();
  const memory = new ProjectMemoryService(root);
  const heard = vi.fn<(tree: unknown) => void>();
  const stop = memory.onChange(heard);
  const section = 'Pitfalls';

  expect(await memory.summary()).toBe('');
  expect(await memory.forget({ section, content: 'x' })).toEqual({ ok: true, removed: 0 });
  expect(existsSync(file(root))).toBe(false);

  await memory.note({ section, content: 'Old\nKeep me' });
  await memory.archive({ section, content: 'Keep me\n- Keep me' });
  expect((await memory.readTree()).sections).toEqual([{ name: section, items: ['Old'], archived: ['Keep me'] }]);
  expect(await memory.note({ section, content: 'x'.repeat(19_998) })).toEqual({ ok: true, truncated: true });
  expect((await memory.readTree()).sections[0]).toMatchObject({ items: ['x'.repeat(19_998)], archived: ['Keep me'] });
  expect(await memory.summary(4)).toBe('## Pitfalls\n- xx…\n### Archived\n- Keep me');

  await memory.note({ section, content: ' ', replace: true });
  expect(await memory.forget({ section, content: ' - Keep me ' })).toEqual({ ok: true, removed: 1 });
  expect((await memory.readTree()).sections).toEqual([]);
  expect(heard).toHaveBeenCalledTimes(5);
  stop();
  await memory.note({ section, content: 'x' });
  expect(heard).toHaveBeenCalledTimes(5);
});

test('notes at the same time are all kept', async () => {
  const { root } = testRepository();
  const facts = Array.from({ length: 20 }, (_, index) => `Fact ${index}`);
  await Promise.all(facts.map((content) => new ProjectMemoryService(root).note({ section: 'Stack', content })));
  expect((await new ProjectMemoryService(root).readTree()).sections[0]!.items).toEqual(facts);
});

test('a memory that cannot be read is not replaced by an empty one', async () => {
  const { root } = testRepository();
  mkdirSync(file(root), { recursive: true }); // fails to be read, even for root
  const memory = new ProjectMemoryService(root);
  await expect(memory.readTree()).rejects.toThrow('is not a file of the project');
  await expect(memory.note({ section: 'Stack', content: 'x' })).rejects.toThrow('is not a file of the project');
});

test('a link in a cloned project changes no file elsewhere', async () => {
  const { parent, root } = testRepository();
  const victim = join(parent, 'victim');
  writeFileSync(victim, 'mine');
  mkdirSync(join(root, '.evu/memory'), { recursive: true });
  symlinkSync(victim, join(root, '.evu/memory/PROJECT.md.tmp'));
  await new ProjectMemoryService(root).note({ section: 'Stack', content: 'x' });
  expect(readFileSync(victim, 'utf8')).toBe('mine');

  const other = testRepository();
  symlinkSync(parent, join(other.root, '.evu'));
  const note = new ProjectMemoryService(other.root).note({ section: 'Stack', content: 'x' });
  await expect(note).rejects.toThrow('is a link to');
  expect(existsSync(join(parent, 'memory'))).toBe(false);
});

test.each([
  ['a link to an endless file', (path: string) => symlinkSync('/dev/zero', path), 'is not a file of the project'],
  ['a link to a private file', (path: string) => symlinkSync('/etc/passwd', path), 'is not a file of the project'],
  ['a huge file', (path: string) => (writeFileSync(path, ''), truncateSync(path, 3e9)), 'is too large'],
  [
    'a file of endless short lines',
    (path: string) => writeFileSync(path, `## Stack${'\na'.repeat(1e5)}`),
    'is too large',
  ],
])('%s in a cloned project is no memory', async (_, make, message) => {
  const { root } = testRepository();
  mkdirSync(join(root, '.evu/memory'), { recursive: true });
  make(file(root));
  const memory = new ProjectMemoryService(root);
  await expect(memory.readTree()).rejects.toThrow(message);
  await expect(memory.note({ section: 'Stack', content: 'x' })).rejects.toThrow(message);
});

test('a memory takes no more than can be read again', async () => {
  const { root, write } = testRepository();
  write('.evu/memory/PROJECT.md', `## Stack${'\n- a'.repeat(9_990)}\n`);
  const memory = new ProjectMemoryService(root);
  await memory.archive({ section: 'Stack', content: 'Node' });
  await expect(memory.archive({ section: 'Stack', content: [...Array(20).keys()].join('\n') })).rejects.toThrow(
    'too large',
  );
  expect((await memory.readTree()).sections).toMatchObject([{ archived: ['Node'] }]);
});

test('a heading of nothing but blanks takes no time', { timeout: 20_000 }, async () => {
  const { root, write } = testRepository();
  write('.evu/memory/PROJECT.md', `## Stack\n- Node\n##${' '.repeat(300_000)}\n- Vite\n`); // in two passes, these take a minute
  const { sections } = await new ProjectMemoryService(root).readTree();
  expect(sections).toEqual([{ name: 'Stack', items: ['Node', '##', 'Vite'], archived: [] }]);
});

test('earlier versions come from git, in a subfolder too', async () => {
  const { root, commit, git } = testRepository();
  const history = new ProjectMemoryHistoryService(join(root, 'app'));
  const mergeOtherWork = () => {
    git('checkout', '-q', '-b', 'work');
    commit('app/work.ts', `${Math.random()}`);
    git('checkout', '-q', '-');
    git('merge', '-q', '--no-ff', 'work');
    git('branch', '-q', '-D', 'work');
  };
  mergeOtherWork();
  expect(await history.history()).toEqual([]);
  commit('app/.evu/memory/PROJECT.md', '## Stack\n- Node\n### Archived\n- SQLite\n');
  commit('app/.evu/memory/PROJECT.md', '');
  git('commit', '-q', '--amend', '-m', 'Empty | it');
  commit('app/main.ts', ''); // or the folder would go too
  git('rm', '-q', 'app/.evu/memory/PROJECT.md');
  git('commit', '-q', '-m', 'Gone');
  mergeOtherWork();
  const [gone, ...commits] = await history.history(3);
  expect(gone).toMatchObject({ message: 'Gone', sectionsCount: 0, itemsCount: 0 });
  expect(commits).toMatchObject([
    { message: 'Empty | it', sectionsCount: 0, itemsCount: 0 },
    { message: 'Write app/.evu/memory/PROJECT.md', sectionsCount: 1, itemsCount: 2 },
  ]);
  expect((await history.readAt(commits[1]!.hash)).sections).toEqual([
    { name: 'Stack', items: ['Node'], archived: ['SQLite'] },
  ]);
  commit('app/.evu/memory/PROJECT.md', '## Stack\n- Node\n');
  commit('app/.evu/memory/PROJECT.md', 'x'.repeat(3e7));
  expect((await history.history(2)).map(({ itemsCount }) => itemsCount)).toEqual([0, 1]);
  const nothing = { updatedAt: null, sections: [], raw: '' };
  expect(await history.readAt('--output=x')).toEqual(nothing);
  expect(await history.readAt(`${commits[1]!.hash}~1`)).toEqual(nothing);
});

test.each(['untracked', 'committed'])(
  'what is noted while a stash holds the %s memory joins it afterwards',
  async (kind) => {
    const { root, write, commit, git } = testRepository();
    const memory = new ProjectMemoryService(root);
    const items = async () => (await memory.readTree()).sections.map(({ items: recent }) => recent);
    if (kind === 'committed') commit('.evu/memory/PROJECT.md', '## Stack\n- Go\n');
    await memory.note({ section: 'Stack', content: 'Node\nVite', replace: true });
    write('notes.txt', 'mine');
    git('stash', '-u');
    const left = kind === 'committed' ? '## Stack\n- Go\n' : null;
    const fileText = () => (existsSync(file(root)) ? readFileSync(file(root), 'utf8') : null);

    expect(await items()).toEqual([['Node', 'Vite']]);
    await memory.note({ section: 'Stack', content: 'React' });
    await memory.archive({ section: 'Stack', content: 'Vite' });
    await memory.note({ section: 'Pitfalls', content: 'Cents' });
    expect(fileText()).toBe(left); // or git could not take the stash back
    git('stash', 'pop');
    expect(await items()).toEqual([['Node', 'React'], ['Cents']]);
    writeFileSync(file(root), fileText()!.replace('- Node', '- Node 26')); // by hand, meanwhile
    await memory.announce();
    expect(fileText()).toMatch(/## Stack\n- Node 26\n- React\n\n### Archived\n- Vite\n\n## Pitfalls\n- Cents\n$/);

    rmSync(file(root)); // on purpose
    expect(await memory.read()).toBe('');
  },
);

test('a stash that is thrown away takes no memory along', async () => {
  const { root, git } = testRepository();
  const memory = new ProjectMemoryService(root);
  await memory.note({ section: 'Stack', content: 'Node' });
  git('stash', '-u');
  await memory.note({ section: 'Stack', content: 'Vite' });
  git('stash', 'drop');
  await memory.announce();
  expect(readFileSync(file(root), 'utf8')).toContain('- Node\n- Vite\n');
});

test('a memory that was deleted after a stash, or never lay in this checkout, does not come out of it', async () => {
  const { root, git } = testRepository();
  const memory = new ProjectMemoryService(root);
  await memory.note({ section: 'Stack', content: 'Node' });
  vi.stubEnv('GIT_COMMITTER_DATE', new Date(Date.now() - 60_000).toISOString()); // the file was seen since
  onTestFinished(() => void vi.unstubAllEnvs());
  git('stash', '-u');
  git('stash', 'apply');
  rmSync(file(root));
  expect(await memory.read()).toBe('');

  vi.unstubAllEnvs();
  await memory.note({ section: 'Stack', content: 'Node' });
  git('stash', '-u');
  const linked = `${root}-linked`;
  git('worktree', 'add', linked);
  expect(await new ProjectMemoryService(linked).read()).toBe('');
});

test.each(['\0\0\0', '{"aside":{}}'])("a damaged note on stashes, %j, is in nobody's way", async (damaged) => {
  const { root, write } = testRepository();
  const memory = new ProjectMemoryService(root);
  await memory.note({ section: 'Stack', content: 'Node' });
  write('.git/evu-memory/memory.json', damaged);
  await memory.note({ section: 'Stack', content: 'Vite' });
  expect(await memory.read()).toContain('- Node\n- Vite\n');
});
