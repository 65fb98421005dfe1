import type { DatabaseSync } from 'node:sqlite';
import { BotJourney, BotJourneyEntity, restoreBotJourney } from '@halvek/shared/domain/bot/journey';
import type { BotJourneyRepository } from '../core/repository.ts';
import { dropSetAside, setAside } from './damaged.ts';
import { readRestored } from './restored.ts';
import { parseRow, type Row } from './rows.ts';
import { transaction } from './schema.ts';

/** The journeys of bot schedules, and whom or what they follow. */
export const createJourneyRows = (db: DatabaseSync): BotJourneyRepository => {
  /** A damaged entity leaves the table, or nobody could be followed under its key again. */
  const entityIn = (row: Row | undefined) => {
    const entity = row ? parseRow(BotJourneyEntity, row.data) : null;
    if (!row || entity) return entity;
    const damaged = { key: String(row.schedule_id), text: String(row.data), reason: 'not a valid record' };
    setAside(db, [{ table: 'bot_journey_entities', ...damaged }], Date.now());
    db.prepare('DELETE FROM bot_journey_entities WHERE id = ?').run(String(row.id));
    return null;
  };
  const deleteEntities = (scheduleId: string) => {
    dropSetAside(db, 'bot_journey_entities', scheduleId);
    return Number(db.prepare('DELETE FROM bot_journey_entities WHERE schedule_id = ?').run(scheduleId).changes);
  };

  return {
    getBotJourney: readRestored(db, 'bot_journeys', BotJourney, restoreBotJourney),
    putBotJourney(journey) {
      db.prepare(`
        INSERT INTO bot_journeys (schedule_id, bot_id, data, updated_at) VALUES (?, ?, ?, ?)
        ON CONFLICT (schedule_id) DO UPDATE SET bot_id = excluded.bot_id, data = excluded.data,
          updated_at = excluded.updated_at`).run(
        journey.scheduleId,
        journey.botId,
        JSON.stringify(journey),
        journey.updatedAt,
      );
    },
    listBotJourneyEntities: (scheduleId) =>
      db
        .prepare('SELECT id, schedule_id, data FROM bot_journey_entities WHERE schedule_id = ? ORDER BY rowid')
        .all(scheduleId)
        .flatMap((row) => entityIn(row) ?? []),
    getBotJourneyEntity: (scheduleId, entityId) =>
      entityIn(
        db
          .prepare('SELECT id, schedule_id, data FROM bot_journey_entities WHERE schedule_id = ? AND id = ?')
          .get(scheduleId, entityId),
      ),
    findBotJourneyEntityByKey: (scheduleId, key) =>
      entityIn(
        db
          .prepare('SELECT id, schedule_id, data FROM bot_journey_entities WHERE schedule_id = ? AND key = ?')
          .get(scheduleId, key),
      ),
    /** Fails when another entity of the schedule has the key. */
    putBotJourneyEntity(entity) {
      db.prepare(`
        INSERT INTO bot_journey_entities (id, schedule_id, key, data, updated_at) VALUES (?, ?, ?, ?, ?)
        ON CONFLICT (id) DO UPDATE SET key = excluded.key, data = excluded.data, updated_at = excluded.updated_at`).run(
        entity.id,
        entity.scheduleId,
        entity.key,
        JSON.stringify(entity),
        entity.updatedAt,
      );
    },
    deleteBotJourneyEntity: (scheduleId, entityId) =>
      db.prepare('DELETE FROM bot_journey_entities WHERE schedule_id = ? AND id = ?').run(scheduleId, entityId)
        .changes > 0,
    deleteBotJourneyEntities: deleteEntities,
    deleteBotJourney: (scheduleId) =>
      transaction(db, () => {
        const entities = deleteEntities(scheduleId);
        dropSetAside(db, 'bot_journeys', scheduleId);
        return (
          entities + Number(db.prepare('DELETE FROM bot_journeys WHERE schedule_id = ?').run(scheduleId).changes) > 0
        );
      }),
  };
};
