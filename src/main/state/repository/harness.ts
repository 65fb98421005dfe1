import type { DatabaseSync } from 'node:sqlite';
import { BotHarness, restoreBotHarness } from '@halvek/shared/domain/bot/harness';
import type { BotHarnessRepository } from '../core/repository.ts';
import { dropSetAside } from './damaged.ts';
import { readRestored } from './restored.ts';

/** What the runs of each bot schedule learned. */
export const createHarnessRows = (db: DatabaseSync): BotHarnessRepository => ({
  getBotHarness: readRestored(db, 'bot_harness', BotHarness, restoreBotHarness),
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
  deleteBotHarness(scheduleId) {
    dropSetAside(db, 'bot_harness', scheduleId);
    return db.prepare('DELETE FROM bot_harness WHERE schedule_id = ?').run(scheduleId).changes > 0;
  },
});
