import { lookWithGit } from './git.ts';

const MOST_ENTRIES = 200;

/**
 * What a project consists of, the uppermost first, without what git ignores. Undefined where git can't tell: there is none, or
 * one above ignores the project, as that of settings in the home folder does.
 */
export const overviewOf = async (folder: string): Promise<string[] | undefined> => {
  const ask = ['ls-files', '--cached', '--others', '--exclude-standard', '--deduplicate', '-z'];
  const listed = await lookWithGit(folder, ask, { timeoutMs: 10_000 }).catch(() => '');
  let files = listed.split('\0').filter(Boolean);
  if (files.length === 0) return undefined;
  const entries = new Set<string>();
  for (let depth = 1; files.length > 0 && entries.size < MOST_ENTRIES; depth++) {
    for (const file of files)
      entries.add(file.split('/', depth).join('/') + (file.split('/').length > depth ? '/' : ''));
    files = files.filter((file) => file.split('/').length > depth);
  }
  return [...entries].slice(0, MOST_ENTRIES);
};
