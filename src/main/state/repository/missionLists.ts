import type { DatabaseSync } from 'node:sqlite';
import { Said } from '../missions/conversation.ts';
import type { MissionTalkRepository } from '../core/repository.ts';
import { parseRow } from './rows.ts';

export const createMissionTalkRows = (db: DatabaseSync): MissionTalkRepository => ({
  getMissionTalk(missionId) {
    const row = db.prepare('SELECT data FROM mission_talk WHERE mission_id = ?').get(missionId);
    return (row && parseRow(Said.array(), row.data)) ?? [];
  },
  putMissionTalk(missionId, said) {
    db.prepare(`
      INSERT INTO mission_talk (mission_id, data) VALUES (?, ?)
      ON CONFLICT (mission_id) DO UPDATE SET data = excluded.data`).run(missionId, JSON.stringify(said));
  },
  deleteMissionTalk(missionId) {
    db.prepare('DELETE FROM mission_talk WHERE mission_id = ?').run(missionId);
  },
});
