import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { git, lookWithGit, modifiedFiles } from './git.ts';
import { testRepository } from './testRepository.ts';

/** A folder in which each program that its settings name leaves a mark. */
const strangersFolder = () => {
  const { root, parent, git: run, write } = testRepository();
  const marks = join(parent, 'marks');
  mkdirSync(marks);
  const program = (name: string, file = join(parent, name)) => {
    writeFileSync(file, `#!/bin/sh\ntouch ${marks}/${name}\ncat\n`);
    chmodSync(file, 0o755);
    return file;
  };
  const started = () => {
    const names = readdirSync(marks);
    for (const name of names) rmSync(join(marks, name));
    return names;
  };
  return { root, parent, run, write, program, started };
};

test("a look at a stranger's folder starts nothing that its settings name", async () => {
  const { root, run, write, program, started } = strangersFolder();
  write('.gitattributes', '*.md filter=odd\n*.txt filter=hidden');
  run('config', 'core.fsmonitor', program('fsmonitor'));
  run('config', 'filter.odd.clean', program('filter'));
  run('config', 'extensions.worktreeConfig', 'true');
  run('config', 'includeIf.hasconfig:remote.*.url:https://any.example/**.path', 'more');
  write('.git/config.worktree', '[remote "any"]\nurl = https://any.example/x\n');
  write('.git/more', `[filter "hidden"]\nclean = ${program('hidden')}\n`);
  program('hook', join(root, '.git/hooks/post-index-change'));
  const signature = 'gpgsig -----BEGIN PGP SIGNATURE-----\n \n -----END PGP SIGNATURE-----\n';
  const commit = run('cat-file', 'commit', 'HEAD').replace(/^committer .*\n/m, `$&${signature}`);
  const store = ['-C', root, 'hash-object', '-t', 'commit', '-w', '--stdin'];
  run(
    'reset',
    '-q',
    execFileSync('git', store, { input: `${commit}\n` })
      .toString()
      .trim(),
  );
  run('config', 'gpg.program', program('signature'));
  run('config', 'format.pretty', '%h %G?');
  write('notes.txt', 'Notes');
  run('add', 'notes.txt');
  write('notes.txt', 'NOTES');
  started();
  write('README.md', 'SHOP'); // of the same length, so that git must read it
  execFileSync('git', ['-C', root, 'status'], { stdio: 'ignore' });
  execFileSync('git', ['-C', root, 'log'], { stdio: 'ignore' });
  expect(started().sort()).toEqual(['filter', 'fsmonitor', 'hidden', 'hook', 'signature']); // as any other program's look would

  for (const look of ['status --porcelain', 'diff --stat HEAD --', 'ls-files', 'log --raw']) {
    for (const [file, text] of [
      ['README.md', 'SHOP'],
      ['notes.txt', 'NOTES'],
    ] as const)
      write(file, text);
    expect(await lookWithGit(root, look.split(' '))).toContain('README.md');
  }
  expect(started()).toEqual([]);
});

test('a look fetches nothing that a partial clone lacks', async () => {
  const { root, parent, run, program, started } = strangersFolder();
  run('config', 'uploadpack.allowFilter', 'true');
  const clone = join(parent, 'clone');
  run('clone', '-q', '--no-checkout', '--filter=blob:none', `file://${root}`, clone);
  run('-C', clone, 'config', 'remote.origin.uploadpack', program('fetch'));
  await expect(lookWithGit(clone, ['ls-tree', '-l', 'HEAD'])).rejects.toThrow('not allowed');
  expect(started()).toEqual([]);
});

test('a bare repository inside of a clone is not taken for one', async () => {
  const { root, write, run, program, started } = strangersFolder();
  for (const file of ['objects/keep', 'refs/keep']) write(`docs/${file}`, '');
  write('docs/HEAD', 'ref: refs/heads/main');
  write('docs/config', `[core]\nbare = false\nworktree = ..\nfsmonitor = ${program('fsmonitor')}\n`);
  run('add', '-A');
  await expect(modifiedFiles(join(root, 'docs'))).rejects.toThrow('safe.bareRepository');
  expect(started()).toEqual([]);
  expect(await git(root, 'rev-parse', '--is-inside-work-tree')).toBe('true\n');
});
