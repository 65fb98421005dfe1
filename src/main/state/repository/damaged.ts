import type { DatabaseSync } from 'node:sqlite';
import { say } from '../texts.ts';
import type { SealedTexts } from './secrets.ts';

/** Something in a state file that could not be read. */
export interface Damaged {
  table: string;
  key: string;
  /** Word for word. */
  text: string;
  reason: string;
}

/** Puts damaged rows where no save reaches them, so that they can still be repaired by hand. */
export const setAside = (db: DatabaseSync, damaged: readonly Damaged[], now: number): void => {
  const insert = db.prepare('INSERT INTO damaged_rows ("table", key, text, reason, time) VALUES (?, ?, ?, ?, ?)');
  for (const { table, key, text, reason } of damaged) {
    console.error(`[state] ${table} "${key}" could not be read and was set aside in damaged_rows: ${reason}`);
    insert.run(table, key, text, reason, now);
  }
};

/** What the person should know of it. */
export const damageReport = (damaged: readonly Damaged[], file: string): string[] => {
  const records = damaged.filter(({ table }) => table !== 'meta');
  const tables = [...new Set(records.map(({ table }) => table))].join(', ');
  return [
    ...(damaged.some(({ key }) => key === 'settings') ? [say('settingsReset', { file })] : []),
    ...(records.length > 0 ? [say('recordsLeftOut', { count: records.length, tables, file })] : []),
  ];
};

/** Forgets damaged rows with what they were part of: the notes of bots are often about people. */
export const dropSetAside = (db: DatabaseSync, table: string, key: string): void => {
  db.prepare('DELETE FROM damaged_rows WHERE "table" = ? AND key = ?').run(table, key);
};

/** The tables whose texts may hold a token: a half text cannot be searched for it. */
const WITH_SECRETS = new Set(['workspaces', 'plugins', 'meta']);

/** Sets damaged rows of the snapshot aside, sealed where they may hold a token. */
export const keepDamaged = (db: DatabaseSync, texts: SealedTexts, damaged: readonly Damaged[], now: number): void => {
  const seal = ({ table, text }: Damaged) => (WITH_SECRETS.has(table) && texts.sealText(text)) || text;
  setAside(
    db,
    damaged.map((row) => ({ ...row, text: seal(row) })),
    now,
  );
};
