import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';

/** An app that was told to quit, or to start anew, is gone within this time. */
const PATIENCE_MS = 10_000;

/**
 * Makes this the only process that uses the folder: a second one would save its own lists over ours. The lock hangs on
 * the process, however it ends. False when another process keeps it.
 */
export const lockFolder = async (folder: string, patienceMs = PATIENCE_MS): Promise<boolean> => {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = new DatabaseSync(path.join(folder, 'lock.db'));
  const end = Date.now() + patienceMs;
  for (;;) {
    try {
      file.exec('BEGIN EXCLUSIVE');
      held.push(file);
      return true;
    } catch (error) {
      if ((error as { errcode?: number }).errcode !== SQLITE_BUSY) throw error;
      if (Date.now() >= end) {
        file.close();
        return false;
      }
      await wait(100);
    }
  }
};

const SQLITE_BUSY = 5;
/** A file that nothing refers to would be closed, and its lock with it. */
const held: DatabaseSync[] = [];
