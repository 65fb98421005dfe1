/** The store names files from the workspace's folder, with "/". */
import { isAbsolute, posix, relative, resolve, sep } from 'node:path';
import type { ContextTouchedFile } from '@halvek/shared/domain/contextEngine/knowledge';
import { type Git, revParse } from '../graph/gitPaths.ts';

const WRITE_TOOLS = ['Edit', 'Write', 'MultiEdit', 'NotebookEdit'];
const READ_TOOLS = ['Read'];
/** Codex edits by patches, which it makes in programs: each line may end as in a string. */
const PATCHED = /\*\*\* (?:Add|Update|Delete) File: (.+?)(?:\n|\\n)/g;

export const pathsFromToolUse = (tool: string, detail: string): ContextTouchedFile[] => {
  const path = detail.trim();
  if (!path || path.endsWith('…')) return []; // cut short to fit
  if (WRITE_TOOLS.includes(tool)) return [{ path, mode: 'write' }];
  if (READ_TOOLS.includes(tool)) return [{ path, mode: 'read' }];
  return Array.from(detail.matchAll(PATCHED), ([, patched]) => ({ path: patched!, mode: 'write' }));
};

/** The files of the workspace that a text seems to name. A web address is none, nor what lies elsewhere. */
export const extractPathsFromText = (text: string): string[] => {
  const paths = (text.match(/[\p{L}\p{M}\p{N}_./-]+/gu) ?? [])
    .flatMap((token) => /^.*\/[^/]+\.[a-z\d]{1,6}(?=[.-]*$)/i.exec(token) ?? [])
    .map((path) => posix.normalize(path))
    .filter((path) => !path.startsWith('/') && !path.startsWith('../'));
  return [...new Set(paths)];
};

/** From the first of the folders that holds the file; else it stays as it is. */
const relativize = (folders: readonly string[], file: string): string =>
  folders
    .map((folder) => relative(folder, file))
    .find((path) => path && path.split(sep)[0] !== '..' && !isAbsolute(path))
    ?.replaceAll(sep, '/') ?? file;

/** Of what a pane in that folder has touched. */
export const relativizeAll = (folders: readonly string[], cwd: string, files: readonly ContextTouchedFile[]) =>
  files.map(({ path, mode }) => ({ path: relativize(folders, resolve(cwd, path)), mode }));

/** The folders that stand for the workspace's own to a pane, which mostly works in a worktree beside it. */
export const workspaceFoldersOf = async (
  cwd: string,
  workspacePath: string | undefined,
  git: Git,
): Promise<string[]> => {
  const [prefix, up, realTop] = await Promise.all([
    workspacePath ? revParse('--show-prefix', workspacePath, git) : '',
    revParse('--show-cdup', cwd, git),
    revParse('--show-toplevel', cwd, git),
  ]);
  const own = workspacePath ? [workspacePath] : [];
  if (prefix === null || up === null || realTop === null) return [...own, resolve(cwd, prefix ?? ''), cwd];
  // An agent may name its folder with the links in it followed, or not.
  return [resolve(cwd, up, prefix), resolve(realTop, prefix), ...own];
};
