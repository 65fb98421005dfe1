import { lookWithGit } from './git.ts';

const MOST_ENTRIES = 200;

/** What a project consists of, the uppermost first, without what git ignores. Fails where there is no git. */
export const overviewOf = async (folder: string): Promise<string[]> => {
  const ask = ['ls-files', '--cached', '--others', '--exclude-standard', '--deduplicate', '-z'];
  let files = (await lookWithGit(folder, ask, { timeoutMs: 10_000 })).split('\0').filter(Boolean);
  const entries = new Set<string>();
  for (let depth = 1; files.length > 0 && entries.size < MOST_ENTRIES; depth++) {
    for (const file of files)
      entries.add(file.split('/', depth).join('/') + (file.split('/').length > depth ? '/' : ''));
    files = files.filter((file) => file.split('/').length > depth);
  }
  return [...entries].slice(0, MOST_ENTRIES);
};
