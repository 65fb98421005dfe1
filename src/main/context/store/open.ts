import { chmodSync, closeSync, openSync } from 'node:fs';
import { DatabaseSync, type DatabaseSyncOptions } from 'node:sqlite';
import { transaction } from '../../state/repository/schema.ts';
import { ADDED_INDEXES, CONTEXT_MIGRATIONS, CONTEXT_SCHEMA_VERSION } from './schema.ts';

export const IN_MEMORY = ':memory:';

/** Opens a file that only its owner can read, as SQLite's side files. When `prepare` fails, it is closed again. */
export const openPrivate = (path: string, options: DatabaseSyncOptions, prepare: (db: DatabaseSync) => void) => {
  if (path !== IN_MEMORY) {
    closeSync(openSync(path, 'a', 0o600));
    chmodSync(path, 0o600);
  }
  const db = new DatabaseSync(path, options);
  try {
    prepare(db);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
};

/** A commit then waits for no disk. A power cut can take the last ones back, but never damages the file. */
export const WRITE_AHEAD = 'PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL';

/** For the moments in which the graph of a project is stored, by another connection. */
const BUSY_TIMEOUT_MS = 5000;

export const openContextFile = (path: string): DatabaseSync =>
  openPrivate(path, { enableForeignKeyConstraints: true, timeout: BUSY_TIMEOUT_MS }, (db) => {
    // Before the journal is switched, which writes: the file of a newer build stays as it is.
    const version = Number(db.prepare('PRAGMA user_version').get()?.user_version);
    if (version > CONTEXT_SCHEMA_VERSION) {
      throw new Error(`context.db user_version ${version} is newer than this build (${CONTEXT_SCHEMA_VERSION})`);
    }
    db.exec(WRITE_AHEAD);
    for (const [from, migration] of CONTEXT_MIGRATIONS.entries()) {
      if (from >= version) transaction(db, () => db.exec(`${migration}; PRAGMA user_version = ${from + 1}`));
    }
    db.exec(ADDED_INDEXES);
  });
