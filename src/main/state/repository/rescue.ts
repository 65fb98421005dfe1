import { closeSync, copyFileSync, existsSync, openSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync, type SQLOutputValue } from 'node:sqlite';
import { STATE_FILE } from './schema.ts';

const CORRUPT = 11;
const NOT_A_DATABASE = 26;

/** Whether the file itself is broken. One that only cannot be opened now, as on a full disk, must stay as it is. */
export const isDamage = (error: unknown): boolean => {
  const { errcode = 0 } = error as { errcode?: number };
  return [CORRUPT, NOT_A_DATABASE].includes(errcode & 0xff); // the rest tells more of the same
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
    copyFileSync(file, kept);
    if (existsSync(`${file}-wal`)) renameSync(`${file}-wal`, `${kept}-wal`); // it would pass for the new file's
    rmSync(`${file}-shm`, { force: true });
    renameSync(rescued, file);
  } finally {
    rmSync(rescued, { force: true });
  }
  return kept;
};

const copyReadable = (file: string, rescued: string): void => {
  const from = new DatabaseSync(file, { readOnly: true, defensive: false });
  const to = new DatabaseSync(rescued);
  try {
    from.exec('PRAGMA writable_schema = ON'); // else SQLite reads nothing of a file that was cut short
    to.exec('PRAGMA journal_mode = OFF; BEGIN');
    const tables: { name: string; sql: string }[] = [];
    untilDamage(from, "SELECT name, sql FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'", (row) =>
      tables.push({ name: String(row.name), sql: String(row.sql) }),
    );
    for (const { name, sql } of tables) {
      to.exec(sql);
      const copy = ({ row_number, ...cells }: Record<string, SQLOutputValue>) => {
        const columns = ['rowid', ...Object.keys(cells)];
        const places = columns.map(() => '?').join(', ');
        const values = [row_number!, ...Object.values(cells)];
        to.prepare(`INSERT OR IGNORE INTO ${name} (${columns.join(', ')}) VALUES (${places})`).run(...values);
      };
      const rows = `SELECT rowid AS row_number, * FROM ${name} ORDER BY rowid`;
      // From the other end too, as nothing leads past a damaged place.
      if (!untilDamage(from, rows, copy)) untilDamage(from, `${rows} DESC`, copy);
    }
    to.exec('COMMIT');
  } finally {
    from.close();
    to.close();
  }
};

/** False when it has come upon a damaged place. */
const untilDamage = (
  db: DatabaseSync,
  sql: string,
  take: (row: Record<string, SQLOutputValue>) => unknown,
): boolean => {
  try {
    for (const row of db.prepare(sql).iterate()) take(row);
    return true;
  } catch (error) {
    if (!isDamage(error)) throw error;
    return false;
  }
};
