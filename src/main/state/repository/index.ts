import { chmodSync } from 'node:fs';
import path from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { Secrets } from '../../../runtime/secrets.ts';
import type { Dirty } from '../core/domains.ts';
import type { RowStores, StateRepository } from '../core/repository.ts';
import { completeCredentials } from '../settings/credentials.ts';
import { defaultSnapshot } from '../settings/defaults.ts';
import { say } from '../texts.ts';
import { type Damaged, damageReport, keepDamaged } from './damaged.ts';
import { JSON_FILE, parseBeginning, readIfPresent, readState, writeWhole } from './jsonFile.ts';
import { loadSnapshot, metaText } from './load.ts';
import { assertSound, isDamage, rescueStateFile } from './rescue.ts';
import { parseStored } from './rows.ts';
import { createRowStores } from './rowStores.ts';
import { SnapshotWriter } from './save.ts';
import { openStateFile, STATE_FILE, transaction, withoutDisk } from './schema.ts';
import { sealClearSecrets, SealedTexts } from './secrets.ts';

export interface SqliteRepositoryOptions {
  /** The application-data folder. The caller holds its lock: a second process would delete what the first one saves. */
  folder: string;
  /** null: the keyring is not available this time. */
  secrets: Pick<Secrets, 'seal' | 'open'> | null;
  /** For the maker's services, when this start was given one. */
  accessKey?: string;
  now?: () => number;
}

export type SqliteRepository = StateRepository &
  RowStores & {
    /** For stores that share the file; each writes its own tables, with `transaction`. */
    readonly db: DatabaseSync;
    /** What the last `load` could not read, for the person. */
    problems(): string[];
  };

/**
 * Opens the file that keeps the application state, and reads it. Of a damaged one, all goes on that can still be read.
 * Fails when it cannot be opened: the app must not start without it.
 */
export const openRepository = async (
  options: SqliteRepositoryOptions,
): Promise<{ repository: SqliteRepository; snapshot: AppSnapshot }> => {
  const { folder, now = Date.now } = options;
  const open = async (rescuedFrom?: string) => {
    const db = openStateFile(folder);
    try {
      assertSound(db);
      const repository = repositoryOn(db, options, rescuedFrom);
      return { repository, snapshot: await repository.load() };
    } catch (error) {
      db.close(); // or it would later delete the journal of the file that takes its place
      throw error;
    }
  };
  try {
    return await open().catch((error: unknown) => {
      if (!isDamage(error)) throw error;
      const kept = rescueStateFile(folder, now());
      console.error(`[state] the state file was damaged, and is kept as ${kept}:`, error);
      return open(kept);
    });
  } catch (error) {
    throw isRefusal(error) ? notOpened(error, path.join(folder, STATE_FILE)) : error;
  }
};

/** Whether the system or SQLite has refused, as on a full disk. */
const isRefusal = (error: unknown): error is Error =>
  error instanceof Error && ('errno' in error || 'errcode' in error);

const notOpened = (cause: Error, file: string) =>
  new Error(say('stateNotOpened', { file, reason: cause.message }), { cause });

export const createSqliteRepository = (options: SqliteRepositoryOptions): SqliteRepository =>
  repositoryOn(openStateFile(options.folder), options);

const repositoryOn = (
  db: DatabaseSync,
  { folder, secrets, accessKey, now = Date.now }: SqliteRepositoryOptions,
  rescuedFrom?: string,
): SqliteRepository => {
  const texts = new SealedTexts(secrets);
  const writer = new SnapshotWriter(db, texts);
  const serviceCredentials = readCredentials(db, texts, accessKey);
  let damaged: readonly Damaged[] = [];
  const damagedFiles = rescuedFrom ? [rescuedFrom] : [];

  const save = (snapshot: AppSnapshot, dirty: 'all' | Dirty = 'all', waits = true): void => {
    const write = () => transaction(db, () => writer.write(snapshot, serviceCredentials, dirty));
    if (waits) write();
    else withoutDisk(db, write);
  };

  /** The whole state of an older version, once: from then on the file counts as filled. */
  const importJson = (text: string): AppSnapshot => {
    const file = path.join(folder, JSON_FILE);
    const stored = parseStored(text);
    if (stored === undefined) damagedFiles.push(file);
    const { snapshot, damaged: misfits } = readState(stored ?? parseBeginning(text), texts);
    damaged = misfits;
    transaction(db, () => {
      keepDamaged(db, texts, misfits, now());
      writer.write(snapshot, serviceCredentials, 'all');
    });
    console.warn('[state] migrado de state.json para evu.db');
    try {
      if (stored === undefined) chmodSync(file, 0o600); // it stays as it is, with all secrets in it
      const sealed = sealClearSecrets(stored, texts);
      if (sealed) writeWhole(file, sealed);
    } catch (error) {
      console.error(`[state] ${file} still holds secrets that anyone who reads it can see:`, error);
    }
    return snapshot;
  };

  /** Seals what an older version has written, and rewrites the file: its unused parts still hold the old text. */
  const eraseClearSecrets = (snapshot: AppSnapshot): void => {
    try {
      save(snapshot);
      db.exec('VACUUM; PRAGMA wal_checkpoint(TRUNCATE)');
    } catch (error) {
      console.error('[state] the state file still holds secrets that anyone who reads it can see:', error);
    }
  };

  return {
    db,
    problems: () => [
      ...damagedFiles.map((file) => say('stateRescued', { file })),
      ...damageReport(damaged, path.join(folder, STATE_FILE)),
    ],
    serviceCredentials,
    get losesSecrets() {
      return texts.losesSecrets;
    },
    async load() {
      if (!db.prepare('SELECT 1 FROM meta').get()) {
        const text = readIfPresent(path.join(folder, JSON_FILE));
        return text === undefined ? defaultSnapshot() : importJson(text);
      }
      const { snapshot, folded, ...found } = await loadSnapshot(db, texts, now());
      damaged = found.damaged;
      // Else they would be found damaged again at each start, until one of them is changed.
      if (damaged.some(({ table }) => table === 'meta')) save(snapshot, new Map([['meta', 'all']]));
      if (folded) save(snapshot, new Map([['bots', 'all']]));
      if (texts.metClear) eraseClearSecrets(snapshot);
      return snapshot;
    },
    save,
    ...createRowStores(db),
  };
};

const readCredentials = (db: DatabaseSync, texts: SealedTexts, accessKey?: string) => {
  const stored = completeCredentials(parseStored(metaText(db, 'serviceCredentials') ?? 'null'));
  // Only the stored key is opened: a given one would pass for the clear text of an older file, and be written back.
  const storedKey = texts.open(stored.key, 'serviceCredentials');
  return { ...stored, key: accessKey?.trim() || storedKey };
};
