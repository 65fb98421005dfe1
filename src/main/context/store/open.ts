import type { DatabaseSync } from 'node:sqlite';
import { openPrivate, transaction } from '../../state/repository/schema.ts';
import { ADDED_INDEXES, CONTEXT_MIGRATIONS, CONTEXT_SCHEMA_VERSION } from './schema.ts';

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
