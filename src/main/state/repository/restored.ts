import type { DatabaseSync } from 'node:sqlite';
import type { z } from 'zod';
import { setAside } from './damaged.ts';
import { parseRow, parseStored } from './rows.ts';

/**
 * Reads the one record that a bot's schedule has in a table. Of a damaged one, `restore` keeps what is valid; the stored
 * text is set aside first, as the next write replaces it.
 */
export const readRestored =
  <T>(db: DatabaseSync, table: string, record: z.ZodType<T>, restore: (stored: unknown) => T | null) =>
  (scheduleId: string): T | null => {
    const row = db.prepare(`SELECT data FROM ${table} WHERE schedule_id = ?`).get(scheduleId);
    if (!row) return null;
    const whole = parseRow(record, row.data);
    if (whole) return whole;
    const restored = restore(parseStored(row.data));
    setAside(db, [{ table, key: scheduleId, text: String(row.data), reason: 'not a valid record' }], Date.now());
    if (restored) {
      db.prepare(`UPDATE ${table} SET data = ? WHERE schedule_id = ?`).run(JSON.stringify(restored), scheduleId);
    } else db.prepare(`DELETE FROM ${table} WHERE schedule_id = ?`).run(scheduleId);
    return restored;
  };
