import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';

/** A real repository on `main` with one commit, gone after the test. */
export const testRepository = () => {
  const parent = realpathSync(mkdtempSync(join(tmpdir(), 'repo-')));
  onTestFinished(() => rmSync(parent, { recursive: true, force: true }));
  const root = join(parent, 'shop');
  mkdirSync(root);
  const git = (...args: string[]) => execFileSync('git', ['-C', root, ...args], { encoding: 'utf8', stdio: 'pipe' });
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  };
  const commit = (path: string, text: string, folder = root) => {
    write(join(folder === root ? '' : `../${folder.slice(parent.length + 1)}`, path), text);
    git('-C', folder, 'add', path);
    git('-C', folder, 'commit', '-qm', `Write ${path}`);
  };
  git('init', '-qb', 'main');
  git('config', 'user.name', 'Dev');
  git('config', 'user.email', 'dev@example.com');
  commit('README.md', 'shop');
  return { parent, root, git, write, commit };
};
