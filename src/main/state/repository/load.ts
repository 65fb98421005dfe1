import type { DatabaseSync } from 'node:sqlite';
import { setImmediate as pause } from 'node:timers/promises';
import type { BotConversation } from '@halvek/shared/domain/bot/conversation';
import { foldAskGrantRows } from '@halvek/shared/domain/bot/grant';
import { ClosedPanes } from '@halvek/shared/domain/pane';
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

/** The window opens meanwhile, and needs its turns. */
const ROWS_AT_ONCE = 100;

export const metaText = (db: DatabaseSync, key: string): string | null => {
  const row = db.prepare('SELECT value FROM meta WHERE key = ?').get(key);
  return row ? String(row.value) : null;
};

/**
 * Reads the whole state. Each row is checked by itself: a bad one goes to `damaged_rows`, the rest loads. `folded` tells
 * that bots and their grants have to be written again.
 */
export const loadSnapshot = async (
  db: DatabaseSync,
  texts: SealedTexts,
  now: number,
): Promise<{ snapshot: AppSnapshot; folded: boolean; damaged: readonly Damaged[] }> => {
  const misfits: Misfit[] = [];

  /** One by one: all rows of a year at once would stay in memory as text too. */
  function* readRows(table: Table): Generator<Stored> {
    for (const row of db
      .prepare(`SELECT rowid AS row_number, * FROM ${table.name} ORDER BY ${table.order} rowid`)
      .iterate()) {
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
        yield { row, value: table.read(row, readList) };
      } catch (error) {
        misfits.push(misfitRow(table, row, String(error)));
      }
    }
  }

  const parseRows = async (table: Table, stored: Iterable<Stored>): Promise<unknown[]> => {
    const records: unknown[] = [];
    for (const { row, value } of stored) {
      const { success, data, error } = table.record.safeParse(value);
      if (!success) misfits.push(misfitRow(table, row, z.prettifyError(error)));
      else if (records.push(table.secrets ? table.secrets(data, texts.open) : data) % ROWS_AT_ONCE === 0) await pause();
    }
    return records;
  };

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

  const bots = [...readRows(botsTable)];
  const grants = [...readRows(botGrantsTable)];
  const fold = foldAskGrantRows(
    bots.map(({ value }) => value),
    grants.map(({ value }) => value),
  );
  const keptGrants = new Set(fold.grants);
  const storedOf = (table: Table): Iterable<Stored> => {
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

  const lists: Record<string, unknown[]> = {};
  for (const table of ALL_TABLES) lists[table.list] = await parseRows(table, storedOf(table));
  const snapshot: AppSnapshot = {
    ...defaultSnapshot(),
    ...lists,
    settings: mapSettingsSecrets(settings, texts.open),
    activeWorkspaceId: typeof activeWorkspaceId === 'string' ? activeWorkspaceId : null,
    onboarded: readMeta('onboarded') === true,
    closedPanes: ClosedPanes.array().safeParse(readMeta('closedPanes')).data ?? [],
  };
  // Of an earlier version, which did not ask whose they are.
  for (const note of snapshot.memory)
    note.workspaceId ??= snapshot.missions.find(({ id }) => id === note.missionId)?.workspaceId;
  snapshot.botConversations = reconcileHeaders(db, snapshot.botConversations as BotConversation[]);

  if (misfits.length > 0) {
    transaction(db, () => {
      keepDamaged(db, texts, misfits, now);
      for (const { remove } of misfits) if (remove) db.prepare(remove.sql).run(remove.row);
    });
  }
  return { snapshot, folded: fold.changed, damaged: misfits };
};

const keyOf = (table: Table, row: Row) => table.key.map((column) => row[column]).join('/');

const misfitRow = (table: Table, { row_number, ...row }: Row, reason: string): Misfit => ({
  table: table.name,
  key: keyOf(table, row),
  text: typeof row.data === 'string' ? row.data : JSON.stringify(row),
  reason,
  remove: { sql: `DELETE FROM ${table.name} WHERE rowid = ?`, row: Number(row_number) },
});
