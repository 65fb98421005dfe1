import type { DatabaseSync } from 'node:sqlite';
import type { z } from 'zod';
import { StoredReport } from '../inbox/entry.ts';
import { MissionChatMessage } from '../missions/chatMessage.ts';
import { Said } from '../missions/conversation.ts';
import type { MissionLists } from '../core/repository.ts';
import { parseRow } from './rows.ts';
import { withoutDisk } from './schema.ts';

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
  const addChat = db.prepare('INSERT OR REPLACE INTO mission_chat (mission_id, at, data) VALUES (?, ?, ?)');
  const keepNewestChat = db.prepare(`
    DELETE FROM mission_chat WHERE mission_id = ?1 AND at <=
      (SELECT at FROM mission_chat WHERE mission_id = ?1 ORDER BY at DESC LIMIT 1 OFFSET ?2)`);
  return {
    getMissionTalk: talk.get,
    putMissionTalk: talk.put,
    getMissionReports: reports.get,
    putMissionReports: reports.put,
    getMissionChat: (missionId) =>
      db
        .prepare('SELECT data FROM mission_chat WHERE mission_id = ? ORDER BY at')
        .all(missionId)
        .flatMap(({ data }) => parseRow(MissionChatMessage, data) ?? []),
    addMissionChat(message, most) {
      // Many come at once.
      withoutDisk(db, () => {
        addChat.run(message.missionId, message.at, JSON.stringify(message));
        keepNewestChat.run(message.missionId, most);
      });
    },
    deleteMissionLists(missionId) {
      keepNewestChat.run(missionId, 0);
      talk.delete(missionId);
      reports.delete(missionId);
    },
  };
};
