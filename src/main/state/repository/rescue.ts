import { closeSync, copyFileSync, existsSync, linkSync, openSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { createTables, STATE_FILE } from './schema.ts';

const SQL_ERROR = 1;
const CORRUPT = 11;
const NOT_A_DATABASE = 26;

/** Whether the file itself is broken. One that only cannot be opened now, as on a full disk, must stay as it is. */
export const isDamage = (error: unknown): boolean => {
  const { errcode = 0 } = error as { errcode?: number };
  return [CORRUPT, NOT_A_DATABASE].includes(errcode & 0xff); // the rest tells more of the same
};

/** Fails on a damaged file also where the start reads nothing: each save would fail there, and all new work be lost. */
export const assertSound = (db: DatabaseSync): void => {
  const found = String(db.prepare('PRAGMA quick_check(1)').get()?.quick_check);
  if (found !== 'ok') throw Object.assign(new Error(found), { errcode: CORRUPT });
};

/**
 * Puts a file with all that can still be read in the place of a damaged state file, and keeps that one beside it. Nobody
 * may have it open. Returns its new path.
 */
export const rescueStateFile = (folder: string, now: number): string => {
  const file = path.join(folder, STATE_FILE);
  const kept = `${file}.damaged-${now}`;
  const rescued = `${file}.rescued`;
  closeSync(openSync(rescued, 'w', 0o600));
  try {
    copyReadable(file, rescued);
    // At each moment there is a state file: without one, the next start would begin with nothing.
    keepBeside(file, kept);
    if (existsSync(`${file}-wal`)) renameSync(`${file}-wal`, `${kept}-wal`); // it would pass for the new file's
    rmSync(`${file}-shm`, { force: true });
    renameSync(rescued, file);
  } finally {
    rmSync(rescued, { force: true });
  }
  return kept;
};

/** As a second name: that needs no room, and no reading of a place that the disk has lost. Not every file system has it. */
const keepBeside = (file: string, kept: string): void => {
  try {
    linkSync(file, kept);
  } catch {
    try {
      copyFileSync(file, kept);
    } catch (error) {
      rmSync(kept, { force: true }); // or each start would leave another piece
      throw error;
    }
  }
};

const TABLES = "FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'";

const copyReadable = (file: string, rescued: string): void => {
  const from = new DatabaseSync(file, { readOnly: true, defensive: false, readBigInts: true });
  const to = new DatabaseSync(rescued);
  try {
    from.exec('PRAGMA writable_schema = ON'); // else SQLite reads nothing of a file that was cut short
    createTables(to); // by our own description: the one in the file may be damaged too
    to.exec('PRAGMA journal_mode = DELETE; BEGIN'); // all of it has to be in the one file
    const described: string[] = [];
    untilDamage(() => {
      for (const { sql } of from.prepare(`SELECT sql ${TABLES}`).iterate()) described.push(String(sql));
    });
    for (const sql of described) untilDamage(() => to.exec(sql)); // fails for those that are there
    for (const { name } of to.prepare(`SELECT name ${TABLES}`).all()) copyTable(from, to, `"${String(name)}"`);
    // Without a row there, the file would pass for a new one, and all that is in it be dropped.
    to.exec(`INSERT OR IGNORE INTO meta (key, value) SELECT 'onboarded', 'true'
      WHERE EXISTS (SELECT 1 FROM workspaces UNION ALL SELECT 1 FROM missions UNION ALL SELECT 1 FROM bots)`);
    to.exec('COMMIT');
  } finally {
    from.close();
    to.close();
  }
};

const columnsOf = (db: DatabaseSync, table: string) =>
  db
    .prepare(`PRAGMA table_info(${table})`)
    .all()
    .map(({ name }) => `"${String(name)}"`);

const copyTable = (from: DatabaseSync, to: DatabaseSync, table: string): void => {
  const copyRows = (order: 'ASC' | 'DESC') =>
    untilDamage(() => {
      const present = columnsOf(from, table); // a file of an earlier version lacks some
      const columns = ['rowid', ...columnsOf(to, table).filter((name) => present.includes(name))];
      const places = columns.map(() => '?').join(', ');
      const insert = to.prepare(`INSERT OR IGNORE INTO ${table} (${columns.join(', ')}) VALUES (${places})`);
      const rows = from.prepare(`SELECT ${columns.join(', ')} FROM ${table} ORDER BY rowid ${order}`);
      rows.setReturnArrays(true);
      for (const row of rows.iterate()) insert.run(...Object.values(row));
    });
  // From the other end too, as nothing leads past a damaged place.
  if (!copyRows('ASC')) copyRows('DESC');
};

/** False when it has come upon a damaged place. A table whose name or description is damaged is an error in our SQL. */
const untilDamage = (read: () => void): boolean => {
  try {
    read();
    return true;
  } catch (error) {
    if (!isDamage(error) && (error as { errcode?: number }).errcode !== SQL_ERROR) throw error;
    return false;
  }
};
