/** When a card is due, and what a bot may do to it now. A check refuses, or returns. */
import {
  BOT_JOURNEY_MAX_ACTIONS_PER_ENTITY_PER_RUN,
  BOT_JOURNEY_MAX_RUNS,
  BOT_JOURNEY_MAX_WAIT_MINUTES,
  BOT_JOURNEY_STATUSES,
  type BotJourneyCounts,
  type BotJourneyEntity as Entity,
  type BotJourneyEntitySummary,
  type BotJourneyPlaybook as Playbook,
  type BotJourneyRun,
  type BotJourneyStatus,
} from '@halvek/shared/domain/bot/journey';
import { byCodeUnits } from './keys.ts';
import { nextStageOf, stageIndex } from './playbook.ts';
import { iso } from './quote.ts';
import { refuse } from './refusal.ts';

export const MINUTE = 60_000;

const stageWaitEnd = ({ stageId, stageEnteredAt }: Entity, playbook: Playbook) =>
  stageEnteredAt + (playbook.stages[stageIndex(playbook, stageId)]?.minWaitMinutes ?? 0) * MINUTE;

/** null: never, as it is. In the last stage a card is due for one action, and then only when it was postponed. */
export const entityReadyAt = (entity: Entity, playbook: Playbook | null): number | null => {
  const { status, stageId, stageEnteredAt, nextActionAt, timeline } = entity;
  if (status !== 'active' || !playbook || stageIndex(playbook, stageId) < 0) return null;
  const hasActed = () =>
    timeline.some(
      (event) =>
        event.by === 'bot' && event.type === 'action' && event.stageId === stageId && event.at >= stageEnteredAt,
    );
  if (nextStageOf(playbook, stageId) === null && nextActionAt === null && hasActed()) return null;
  return Math.max(stageWaitEnd(entity, playbook), nextActionAt ?? 0);
};

export const isDue = (entity: Entity, playbook: Playbook | null, now: number): boolean =>
  (entityReadyAt(entity, playbook) ?? Infinity) <= now;

const STEPS = new Set(['tracked', 'advanced', 'action']);

/** Of an earlier run, nobody knows any more how it ended. */
const oldestKept = (runs: readonly BotJourneyRun[]) => (runs.length < BOT_JOURNEY_MAX_RUNS ? 1 : runs[0]!.runNumber);

/**
 * Cards whose last step was recorded by a run that did not end well. A step is recorded before it is done, so after a kill
 * nobody knows whether it was, and the card would wait for the next one.
 */
export const cutOff = (entities: readonly Entity[], runs: readonly BotJourneyRun[]): Entity[] => {
  const ended = new Set(runs.flatMap(({ status, runNumber }) => (status === 'ok' ? runNumber : [])));
  return entities.filter(({ status, timeline }) => {
    const last = timeline.at(-1);
    const isStep = last?.by === 'bot' && STEPS.has(last.type);
    return status === 'active' && isStep && last.runNumber >= oldestKept(runs) && !ended.has(last.runNumber);
  });
};

/** How many new cards were started since then by runs that were cut off: whichever takes their place may start only the rest. */
export const startedByCutOff = (
  entities: readonly Entity[],
  playbook: Playbook | null,
  runs: readonly BotJourneyRun[],
  since: number,
): number => {
  const others = new Set(
    runs.flatMap(({ status, trigger, runNumber }) => (status === 'ok' || trigger === 'chat' ? runNumber : [])),
  );
  return entities.filter(
    ({ stageId, stageEnteredAt, lastStepRun }) =>
      stageId === playbook?.stages[0]?.id &&
      stageEnteredAt > since &&
      lastStepRun >= oldestKept(runs) &&
      !others.has(lastStepRun),
  ).length;
};

/** When the next action may come, at the earliest. It only ever becomes later. */
export const postpone = ({ nextActionAt }: Entity, hours: number, from: number): number =>
  Math.max(Math.round(from + Math.min(hours * 60, BOT_JOURNEY_MAX_WAIT_MINUTES) * MINUTE), nextActionAt ?? 0);

export const checkTouch = ({ status }: Entity): void => {
  if (status === 'opted_out') refuse('FROZEN', 'This entity opted out. Never contact it again, in any way.');
  if (status === 'lost') refuse('FROZEN', 'This entity is closed as lost. Never contact it again.');
};

const checkPersonPause = ({ status, pausedBy }: Entity): void => {
  if (status === 'paused' && pausedBy !== 'bot')
    refuse('PAUSED', 'The person paused this entity. Leave it alone: only the person can resume it.');
};

const checkOpen = (entity: Entity) => {
  checkTouch(entity);
  checkPersonPause(entity);
  if (entity.status === 'paused') refuse('PAUSED', 'This entity is paused. Leave it alone.');
};

const checkNotBefore = ({ nextActionAt }: Entity, now: number) => {
  if (nextActionAt !== null && now < nextActionAt)
    refuse('TOO_SOON', `Nothing more for it before ${iso(nextActionAt)}.`, nextActionAt);
};

export const checkAdvance = (
  entity: Entity,
  playbook: Playbook,
  toStage: string | null,
  run: number,
  now: number,
): void => {
  const { stageId } = entity;
  const next = nextStageOf(playbook, stageId);
  const waitEnd = stageWaitEnd(entity, playbook);
  checkOpen(entity);
  if (entity.status === 'won') refuse('CLOSED', 'This entity is already won; its journey is over.');
  if (stageIndex(playbook, stageId) < 0) refuse('INVALID', 'Its stage is no longer in the playbook. Ask the person.');
  if (!next)
    refuse(
      'LAST_STAGE',
      `It is already at the last stage (${stageId}). Close it with journey_update status "won" or "lost" when it ends.`,
    );
  if (toStage !== next)
    refuse(
      'SKIP_STAGE',
      `It is at stage "${stageId}"; the only stage it can move to is "${next}". Stages are never skipped or reversed.`,
    );
  if (entity.lastStepRun === run)
    refuse(
      'ONE_STEP_PER_RUN',
      'It already took its one stage step this run (starting to track it counts). Leave it for a later run.',
    );
  if (now < waitEnd)
    refuse('TOO_SOON', `Stage "${stageId}" asks to wait until ${iso(waitEnd)} before the next step.`, waitEnd);
  checkNotBefore(entity, now);
};

/** A stage's wait holds back only the step to the next one. */
export const checkAction = (entity: Entity, actionsThisRun: number, now: number): void => {
  checkOpen(entity);
  checkNotBefore(entity, now);
  if (actionsThisRun >= BOT_JOURNEY_MAX_ACTIONS_PER_ENTITY_PER_RUN) {
    refuse(
      'ACTION_LIMIT',
      `At most ${BOT_JOURNEY_MAX_ACTIONS_PER_ENTITY_PER_RUN} actions on one entity per run. Continue in a later run.`,
    );
  }
};

/** Before any change by a bot. An opt-out counts also on a card that the person has paused. */
export const checkBotStatus = (entity: Entity, to: BotJourneyStatus = entity.status): void => {
  checkTouch(entity);
  if (to !== 'opted_out') checkPersonPause(entity);
  if (entity.status === 'won' && (to === 'active' || to === 'paused'))
    refuse('INVALID', `A bot cannot move an entity from "won" to "${to}". Ask the person.`);
};

export const journeyCounts = (
  entities: readonly Entity[],
  playbook: Playbook | null,
  now: number,
): BotJourneyCounts => {
  const count = <Name extends string>(names: readonly Name[], of: (entity: Entity) => Name) => {
    const counts = new Map(names.map((name) => [name, 0]));
    for (const name of entities.map(of)) counts.set(name, (counts.get(name) ?? 0) + 1);
    return Object.fromEntries(counts) as Record<Name, number>;
  };
  return {
    byStage: count(playbook?.stages.map(({ id }) => id) ?? [], ({ stageId }) => stageId),
    byStatus: count(BOT_JOURNEY_STATUSES, ({ status }) => status),
    due: entities.filter((entity) => isDue(entity, playbook, now)).length,
  };
};

export const summarizeEntity = (entity: Entity, playbook: Playbook | null, now: number): BotJourneyEntitySummary => {
  const { timeline, compacted: _, corrections: __, ...rest } = entity;
  const readyAt = entityReadyAt(entity, playbook);
  const due = readyAt !== null && readyAt <= now;
  return { ...rest, lastEvent: timeline.at(-1) ?? null, due, readyAt: due ? null : readyAt };
};

/** The most advanced first. */
export const rankDue = (entities: readonly Entity[], playbook: Playbook | null, now: number): Entity[] =>
  entities
    .filter((entity) => isDue(entity, playbook, now))
    .sort(
      (a, b) =>
        stageIndex(playbook, b.stageId) - stageIndex(playbook, a.stageId) ||
        entityReadyAt(a, playbook)! - entityReadyAt(b, playbook)! ||
        byCodeUnits(a.key, b.key),
    );

export const newestFirst = (entities: readonly Entity[]): Entity[] =>
  entities.toSorted((a, b) => b.updatedAt - a.updatedAt);

/** The closed card that has rested longest. */
export const evictionCandidate = (entities: readonly Entity[]): Entity | undefined =>
  entities
    .filter(({ status }) => status !== 'active' && status !== 'paused')
    .sort((a, b) => a.updatedAt - b.updatedAt)[0];
