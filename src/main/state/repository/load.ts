import type { DatabaseSync } from 'node:sqlite';
import type { BotConversation } from '@halvek/shared/domain/bot/conversation';
import { foldAskGrantRows } from '@halvek/shared/domain/bot/grant';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { z } from 'zod';
import { defaultSnapshot } from '../settings/defaults.ts';
import { mergeSettings } from '../settings/merge.ts';
import { type Damaged, keepDamaged } from './damaged.ts';
import { reconcileHeaders } from './messages.ts';
import { ALL_TABLES, botGrantsTable, botsTable, parseJsonArray, type Row, type Table } from './rows.ts';
import { transaction } from './schema.ts';
import { mapSettingsSecrets, type SealedTexts } from './secrets.ts';

/** A damaged row, and the statement that takes it out of its table. */
type Misfit = Damaged & { remove?: { sql: string; row: number } };
type Stored = { row: Row; value: unknown };

export const metaText = (db: DatabaseSync, key: string): string | null => {
  const row = db.prepare('SELECT value FROM meta WHERE key = ?').get(key);
  return row ? String(row.value) : null;
};

/**
 * Reads the whole state. Each row is checked by itself: a bad one goes to `damaged_rows`, the rest loads. `folded` tells
 * that bots and their grants have to be written again.
 */
export const loadSnapshot = (
  db: DatabaseSync,
  texts: SealedTexts,
  now: number,
): { snapshot: AppSnapshot; folded: boolean } => {
  const misfits: Misfit[] = [];

  const readRows = (table: Table): Stored[] =>
    db
      .prepare(`SELECT rowid AS row_number, * FROM ${table.name} ORDER BY ${table.order} rowid`)
      .all()
      .flatMap((row) => {
        const readList = <Item>(column: string, item: z.ZodType<Item>): Item[] => {
          const items = parseJsonArray(row[column], item);
          if (items) return items;
          misfits.push({
            table: table.name,
            key: `${keyOf(table, row)}.${column}`,
            text: String(row[column]),
            reason: 'not a valid list',
            remove: { sql: `UPDATE ${table.name} SET ${column} = NULL WHERE rowid = ?`, row: Number(row.row_number) },
          });
          return [];
        };
        try {
          return [{ row, value: table.read(row, readList) }];
        } catch (error) {
          misfits.push(misfitRow(table, row, String(error)));
          return [];
        }
      });

  const parseRows = (table: Table, stored: readonly Stored[]): unknown[] =>
    stored.flatMap(({ row, value }) => {
      const { success, data, error } = table.record.safeParse(value);
      if (success) return [table.secrets ? table.secrets(data, texts.open) : data];
      misfits.push(misfitRow(table, row, z.prettifyError(error)));
      return [];
    });

  const readMeta = (key: string): unknown => {
    const text = metaText(db, key);
    if (text === null) return undefined;
    try {
      return JSON.parse(text);
    } catch (error) {
      misfits.push({ table: 'meta', key, text, reason: String(error) });
      return undefined;
    }
  };

  const bots = readRows(botsTable);
  const grants = readRows(botGrantsTable);
  const fold = foldAskGrantRows(
    bots.map(({ value }) => value),
    grants.map(({ value }) => value),
  );
  const keptGrants = new Set(fold.grants);
  const storedOf = (table: Table): Stored[] => {
    if (table === botsTable) return bots.map(({ row }, index) => ({ row, value: fold.bots[index] }));
    if (table === botGrantsTable) return grants.filter(({ value }) => keptGrants.has(value));
    return readRows(table);
  };

  const invalid: string[] = [];
  const storedSettings = readMeta('settings');
  const settings = mergeSettings(storedSettings, (key) => invalid.push(key));
  if (invalid.length > 0) {
    const text = JSON.stringify(storedSettings);
    misfits.push({ table: 'meta', key: 'settings', text, reason: `invalid: ${invalid.join(', ')}` });
  }
  const activeWorkspaceId = readMeta('activeWorkspaceId');

  const snapshot: AppSnapshot = {
    ...defaultSnapshot(),
    ...Object.fromEntries(ALL_TABLES.map((table) => [table.list, parseRows(table, storedOf(table))])),
    settings: mapSettingsSecrets(settings, texts.open),
    activeWorkspaceId: typeof activeWorkspaceId === 'string' ? activeWorkspaceId : null,
    onboarded: readMeta('onboarded') === true,
  };
  snapshot.botConversations = reconcileHeaders(db, snapshot.botConversations as BotConversation[]);

  if (misfits.length > 0) {
    transaction(db, () => {
      keepDamaged(db, texts, misfits, now);
      for (const { remove } of misfits) if (remove) db.prepare(remove.sql).run(remove.row);
    });
  }
  return { snapshot, folded: fold.changed };
};

const keyOf = (table: Table, row: Row) => table.key.map((column) => row[column]).join('/');

const misfitRow = (table: Table, { row_number, ...row }: Row, reason: string): Misfit => ({
  table: table.name,
  key: keyOf(table, row),
  text: typeof row.data === 'string' ? row.data : JSON.stringify(row),
  reason,
  remove: { sql: `DELETE FROM ${table.name} WHERE rowid = ?`, row: Number(row_number) },
});
