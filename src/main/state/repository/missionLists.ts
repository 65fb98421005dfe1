import type { DatabaseSync } from 'node:sqlite';
import type { z } from 'zod';
import { StoredReport } from '../inbox/entry.ts';
import { Said } from '../missions/conversation.ts';
import type { MissionLists } from '../core/repository.ts';
import { parseRow } from './rows.ts';

/** A table that holds one short list for each mission. */
const listRows = <Item>(db: DatabaseSync, table: string, item: z.ZodType<Item>) => ({
  get: (missionId: string): Item[] => {
    const row = db.prepare(`SELECT data FROM ${table} WHERE mission_id = ?`).get(missionId);
    return (row && parseRow(item.array(), row.data)) ?? [];
  },
  put: (missionId: string, items: readonly Item[]): void => {
    db.prepare(`
      INSERT INTO ${table} (mission_id, data) VALUES (?, ?)
      ON CONFLICT (mission_id) DO UPDATE SET data = excluded.data`).run(missionId, JSON.stringify(items));
  },
  delete: (missionId: string): void => {
    db.prepare(`DELETE FROM ${table} WHERE mission_id = ?`).run(missionId);
  },
});

export const createMissionLists = (db: DatabaseSync): MissionLists => {
  const talk = listRows(db, 'mission_talk', Said);
  const reports = listRows(db, 'mission_reports', StoredReport);
  return {
    getMissionTalk: talk.get,
    putMissionTalk: talk.put,
    getMissionReports: reports.get,
    putMissionReports: reports.put,
    deleteMissionLists(missionId) {
      talk.delete(missionId);
      reports.delete(missionId);
    },
  };
};
