import type { DatabaseSync } from 'node:sqlite';
import type { SealedTexts } from './secrets.ts';

/** Something in a state file that could not be read. */
export interface Damaged {
  table: string;
  key: string;
  /** Word for word. */
  text: string;
  reason: string;
}

/** Their texts may hold a token, and a half text cannot be searched for it. */
const WITH_SECRETS = new Set(['workspaces', 'plugins', 'meta']);

/** Puts damaged rows where no save reaches them, so that they can still be repaired by hand. */
export const keepDamaged = (db: DatabaseSync, texts: SealedTexts, damaged: readonly Damaged[], now: number): void => {
  const insert = db.prepare('INSERT INTO damaged_rows ("table", key, text, reason, time) VALUES (?, ?, ?, ?, ?)');
  for (const { table, key, text, reason } of damaged) {
    console.error(`[state] ${table} "${key}" could not be read and was set aside in damaged_rows: ${reason}`);
    const kept = (WITH_SECRETS.has(table) && texts.seal(text, `damaged/${table}/${key}`)) || text;
    insert.run(table, key, kept, reason, now);
  }
};
