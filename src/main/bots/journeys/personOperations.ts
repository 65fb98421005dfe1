/** What the person does to a board. None of the bot's pacing binds them. */
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import {
  BOT_JOURNEY_LABEL_MAX,
  BOT_JOURNEY_MAX_ENTITIES,
  BOT_JOURNEY_NOTES_MAX,
  type BotJourneyEntitiesQuery,
  type BotJourneyEntity,
  type BotJourneyEntityPatch,
  type BotJourneyPlaybook,
  type BotJourneyPlaybookInput,
  type BotJourneyView,
} from '@halvek/shared/domain/bot/journey';
import { type JourneyChange, writeChanges } from '@halvek/shared/domain/bot/journeyChange';
import { isFoundBy, sanitizeOneLine } from '@halvek/shared/values';
import { BotError } from '../../state/core/errors.ts';
import { notFound } from '../schedules/find.ts';
import { say } from '../schedules/texts.ts';
import { asTheirs } from './corrections.ts';
import { isDue, journeyCounts, newestFirst, summarizeEntity } from './pacing.ts';
import { buildPlaybook, fallbackStage, mergeFields, stageIndex } from './playbook.ts';
import { orRefused } from './refusal.ts';
import type { JourneyRows } from './rows.ts';
import { appendEvent, withStatus } from './timeline.ts';

const invalid = ({ message }: { message: string }): never => {
  throw new BotError(BOT_ERROR_CODES.JOURNEY_INVALID, message);
};

/** The card after an edit, and what the edit has really changed. */
const edit = (old: BotJourneyEntity, patch: BotJourneyEntityPatch, playbook: BotJourneyPlaybook | null) => {
  const { stageId = old.stageId, status, nextActionAt } = patch;
  const changes: JourneyChange[] = [];
  let entity = old;
  if (stageId !== old.stageId) {
    if (stageIndex(playbook, stageId) < 0) invalid({ message: say('noStage', { stageId }) });
    entity = { ...entity, stageId, stageEnteredAt: Date.now(), nextActionAt: null };
    changes.push({ kind: 'stage', from: old.stageId, to: stageId });
  }
  if (status && (status !== old.status || old.pausedBy === 'bot')) {
    entity = withStatus(entity, status, 'user');
    changes.push(status === old.status ? { kind: 'pauseTaken' } : { kind: 'status', from: old.status, to: status });
  }
  const label =
    sanitizeOneLine(patch.label ?? old.label, BOT_JOURNEY_LABEL_MAX) || invalid({ message: say('noLabel') });
  if (label !== old.label) changes.push({ kind: 'label' });
  const notes = sanitizeOneLine(patch.notes ?? old.notes, BOT_JOURNEY_NOTES_MAX);
  if (notes !== old.notes) changes.push({ kind: 'notes' });
  const { fields, changed } = orRefused(() => mergeFields(playbook?.fields ?? [], old.fields, patch.fields), invalid);
  if (changed.length > 0) changes.push({ kind: 'fields', keys: changed });
  if (nextActionAt !== undefined) {
    entity = { ...entity, nextActionAt };
    changes.push(nextActionAt === null ? { kind: 'notBeforeCleared' } : { kind: 'notBefore', at: nextActionAt });
  }
  return { entity: asTheirs(old, { ...entity, label, notes, fields }), changes };
};

export const personOperations = (rows: JourneyRows) => {
  /** The hashes stay in the main process. */
  const view = (scheduleId: string): BotJourneyView => {
    const { suppressed, lostKeys: _, wonKeys: __, ...journey } = rows.get(scheduleId);
    const entities = rows.entities(scheduleId);
    const counts = journeyCounts(entities, journey.playbook, Date.now());
    return { ...journey, suppressedCount: suppressed.length, entityCount: entities.length, counts };
  };

  const getEntity = (scheduleId: string, entityId: string): BotJourneyEntity =>
    rows.entity(rows.get(scheduleId).scheduleId, entityId) ?? notFound('entity', entityId);

  return {
    view,
    getEntity,

    setEnabled(scheduleId: string, enabled: boolean) {
      rows.change(scheduleId, { enabled, disabledByUser: !enabled, ...(!enabled && { lastInjected: null }) });
      return view(scheduleId);
    },

    setPlaybook(scheduleId: string, input: BotJourneyPlaybookInput) {
      const { playbook: old, disabledByUser } = rows.get(scheduleId);
      const playbook = orRefused(
        () => buildPlaybook({ ...input, fields: input.fields ?? old?.fields }, 'user', Date.now()),
        invalid,
      );
      rows.change(scheduleId, { playbook, enabled: !disabledByUser });
      for (const entity of rows.entities(scheduleId)) {
        const { fields } = mergeFields(playbook.fields, entity.fields);
        if (stageIndex(playbook, entity.stageId) < 0) {
          const stageId = fallbackStage(old, playbook, entity.stageId);
          const words = writeChanges({ kind: 'stageRemoved', from: entity.stageId, to: stageId });
          rows.saveEntity(appendEvent({ ...entity, fields, stageId, stageEnteredAt: Date.now() }, 0, 'edited', words));
        } else if (Object.keys(fields).length < Object.keys(entity.fields).length)
          rows.saveEntity({ ...entity, fields });
      }
      return view(scheduleId);
    },

    listEntities({
      scheduleId,
      stageId,
      status,
      dueOnly,
      query = '',
      offset = 0,
      limit = BOT_JOURNEY_MAX_ENTITIES,
    }: BotJourneyEntitiesQuery) {
      const { playbook } = rows.get(scheduleId);
      const now = Date.now();
      const matches = rows
        .entities(scheduleId)
        .filter(
          (entity) =>
            (stageId ?? entity.stageId) === entity.stageId &&
            (status ?? entity.status) === entity.status &&
            (!dueOnly || isDue(entity, playbook, now)) &&
            [entity.key, entity.label, entity.notes].some((text) => isFoundBy(query, text)),
        );
      const page = newestFirst(matches).slice(offset, offset + limit);
      return { entities: page.map((entity) => summarizeEntity(entity, playbook, now)), total: matches.length };
    },

    updateEntity(scheduleId: string, entityId: string, patch: BotJourneyEntityPatch) {
      const old = getEntity(scheduleId, entityId);
      const { entity, changes } = edit(old, patch, rows.get(scheduleId).playbook);
      if (changes.length === 0) return old;
      const type = changes.some(({ kind }) => kind === 'status' || kind === 'pauseTaken') ? 'status' : 'edited';
      return rows.saveStatus(old, appendEvent(entity, 0, type, writeChanges(...changes)));
    },

    /** An opt-out outlives its card. */
    deleteEntity(scheduleId: string, entityId: string) {
      rows.deleteEntity(getEntity(scheduleId, entityId));
      return view(scheduleId);
    },

    clear(scheduleId: string, keepOptOuts: boolean) {
      rows.deleteEntities(scheduleId, keepOptOuts);
      rows.runNumbers.startAgain(scheduleId);
      rows.change(scheduleId, { runs: [], lastInjected: null, lostKeys: [], wonKeys: [] });
      return view(scheduleId);
    },
  };
};
