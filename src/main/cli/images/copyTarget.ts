import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { liesWithin } from './files.ts';
import { ImageError } from './imageError.ts';

const refused = (message: string) => new ImageError('image/bad-target', message);

/** Where a copy goes in a pane's folder. Fails unless it will be a new file there, also behind links. */
export const checkCopyTarget = async (workspace: string, path: string): Promise<string> => {
  if (isAbsolute(path) || path.includes('\0')) throw refused('copyTo must be a path relative to the pane workspace');
  const escapes = refused('copyTo escapes the pane workspace');
  const fail = () => Promise.reject(escapes);
  const root = await realpath(workspace).catch(fail);
  const target = resolve(root, path);
  const parent = await realpath(dirname(target)).catch(fail);
  if (!liesWithin(root, parent)) throw escapes;
  const file = join(parent, basename(target));
  if (await lstat(file).catch(() => null)) throw refused('copyTo target already exists');
  return file;
};
