/**
 * A running app reads most of its built files only when it needs them. An update builds new ones beside it, and must not
 * take these away. The lock hangs on the process, however it ends.
 */
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';

const fileIn = (root: string) => path.join(root, 'dist/in-use.db');
/** A file that nothing refers to would be closed, and its lock with it. */
const held: DatabaseSync[] = [];

/** Any number of apps can use a build. */
export const keepBuild = (root: string): void => {
  try {
    const file = new DatabaseSync(fileIn(root), { readOnly: true, timeout: 1000 }); // a build looks for a moment
    held.push(file);
    file.exec('BEGIN; SELECT count(*) FROM sqlite_schema');
  } catch {
    // a package is not built where it runs
  }
};

export const isBuildInUse = (root: string): boolean => {
  mkdirSync(path.join(root, 'dist'), { recursive: true });
  const file = new DatabaseSync(fileIn(root));
  try {
    file.exec('BEGIN EXCLUSIVE');
    return false;
  } catch {
    return true;
  } finally {
    file.close();
  }
};
