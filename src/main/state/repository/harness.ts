import type { DatabaseSync } from 'node:sqlite';
import { restoreBotHarness } from '@halvek/shared/domain/bot/harness';
import type { BotHarnessRepository } from '../core/repository.ts';
import { parseStored } from './rows.ts';

/** What the runs of each bot schedule learned. */
export const createHarnessRows = (db: DatabaseSync): BotHarnessRepository => ({
  getBotHarness(scheduleId) {
    const row = db.prepare('SELECT data FROM bot_harness WHERE schedule_id = ?').get(scheduleId);
    return row ? restoreBotHarness(parseStored(row.data)) : null;
  },
  putBotHarness(harness) {
    db.prepare(`
      INSERT INTO bot_harness (schedule_id, bot_id, data, updated_at) VALUES (?, ?, ?, ?)
      ON CONFLICT (schedule_id) DO UPDATE SET bot_id = excluded.bot_id, data = excluded.data,
        updated_at = excluded.updated_at`).run(
      harness.scheduleId,
      harness.botId,
      JSON.stringify(harness),
      harness.updatedAt,
    );
  },
  deleteBotHarness: (scheduleId) =>
    db.prepare('DELETE FROM bot_harness WHERE schedule_id = ?').run(scheduleId).changes > 0,
});
