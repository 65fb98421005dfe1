/** What a bot does to its board during a run. Each operation gives its tool's result. */
import { randomUUID } from 'node:crypto';
import {
  BOT_JOURNEY_LABEL_MAX,
  BOT_JOURNEY_MAX_ENTITIES,
  BOT_JOURNEY_MAX_WRITES_PER_RUN,
  BOT_JOURNEY_NOTES_MAX,
  BOT_JOURNEY_OUTCOME_MAX,
  BOT_JOURNEY_TEXT_MAX,
  type BotJourney,
  type BotJourneyEntity,
  type BotJourneyField,
  type BotJourneyPlaybook,
  type BotJourneyStatus,
} from '@halvek/shared/domain/bot/journey';
import { writeChanges } from '@halvek/shared/domain/bot/journeyChange';
import { cutText, sanitizeOneLine } from '@halvek/shared/values';
import type { BotTurnContext } from '../contract.ts';
import { endedByPerson, spareTheirs } from './corrections.ts';
import { hashJourneyKey, normalizeJourneyKey } from './keys.ts';
import {
  checkAction,
  checkAdvance,
  checkBotStatus,
  checkTouch,
  evictionCandidate,
  journeyCounts,
  newestFirst,
  postpone,
  rankDue,
} from './pacing.ts';
import { buildPlaybook, extendPlaybook, mergeFields, nextStageOf } from './playbook.ts';
import { orRefused, Refusal, refuse } from './refusal.ts';
import { iso } from './quote.ts';
import type { JourneyRows } from './rows.ts';
import { entityList, entityStanding, entityView, playbookView } from './texts.ts';
import { appendEvent, withStatus } from './timeline.ts';
import type { JourneyTurn, JourneyTurns } from './turns.ts';

type Maybe<T> = { [K in keyof T]?: T[K] | undefined };
type Stage = { name: string } & Maybe<{ goal: string; waitHours: number }>;
type CardTexts = { label: string; notes: string; fields: Record<string, string | null> };
interface Written {
  saved: BotJourneyEntity;
  note?: object | undefined;
}
interface Call {
  turn: JourneyTurn;
  journey: BotJourney;
}

const inMinutes = ({ waitHours = 0, ...stage }: Stage) => ({ ...stage, minWaitMinutes: Math.round(waitHours * 60) });
const keyOf = (raw: string) =>
  normalizeJourneyKey(raw) ??
  refuse(
    'INVALID',
    'That key is empty or too long. Use a stable identifier: the profile URL, the e-mail, the ticket id.',
  );
const playbookOf = ({ playbook }: BotJourney) =>
  playbook ??
  refuse('NO_PLAYBOOK', 'This journey has no playbook yet. Define the stages with journey_playbook_set first.');
const refusal = ({ code, message, readyAt }: Refusal) => ({ ok: false, code, message, ...(readyAt && { readyAt }) });

const verdict = (check: () => void) =>
  orRefused(
    () => (check(), { ok: true }),
    ({ code, message, readyAt }) => ({ ok: false, code, why: message, ...(readyAt && { readyAt }) }),
  );

/** A bot's new texts for a card. `note` is for its result. */
const rewrite = (old: BotJourneyEntity, wanted: BotJourneyEntity) => {
  const { spared, dropped } = spareTheirs(old, wanted);
  if (dropped.length === 0) return { entity: wanted };
  const hint =
    'The user wrote what is listed in "kept", and only they change it, on the board. Record what you know beside it, as an observation.';
  return { entity: spared, note: { kept: dropped, hint } };
};

const WON_EARLIER = 'This key was won earlier; its card was archived to make room. Do not start over with it';

const untracked = ({ lostKeys, wonKeys, playbook }: BotJourney, key: string, suppressed: boolean) => {
  const hash = hashJourneyKey(key);
  const found = { suppressed, lost: lostKeys.includes(hash), won: wonKeys.includes(hash) };
  if (found.suppressed)
    return { ...found, hint: 'This key opted out earlier. Never contact it, and do not track it again.' };
  if (found.lost)
    return { ...found, hint: 'This key was closed as lost earlier. Never contact it, and do not track it again.' };
  if (found.won)
    return { ...found, hint: `${WON_EARLIER}: track it again only for new work that the briefing asks for.` };
  if (playbook) return { ...found, hint: 'Not tracked yet. Start with journey_track if it fits the briefing.' };
  return { ...found, hint: 'Not tracked, and there is no playbook yet: define it with journey_playbook_set first.' };
};

export const botOperations = (rows: JourneyRows, turns: JourneyTurns) => {
  const reading =
    <Input>(work: (input: Input, call: Call) => object) =>
    (caller: BotTurnContext, input: Input): object =>
      orRefused(() => {
        const turn =
          turns.of(caller) ??
          refuse(
            'NOT_IN_RUN',
            'Journey memory exists only inside a run of a schedule whose journey is on. Do not retry.',
          );
        const journey = rows.get(turn.scheduleId);
        if (journey.disabledByUser)
          refuse('OFF', 'The person switched journey memory off for this schedule. Do not retry.');
        return { ok: true, ...work(input, { turn, journey }) };
      }, refusal);

  /** Every call counts against the run's cap, also one that is then refused. */
  const writing = <Input>(work: (input: Input, call: Call) => object) =>
    reading((input: Input, call) => {
      try {
        if (++call.turn.writes > BOT_JOURNEY_MAX_WRITES_PER_RUN) {
          refuse(
            'RUN_WRITE_LIMIT',
            `This run already made ${BOT_JOURNEY_MAX_WRITES_PER_RUN} journey writes. Stop and finish the run.`,
          );
        }
        return work(input, call);
      } catch (error) {
        if (error instanceof Refusal) call.turn.run.refused++;
        throw error;
      }
    });

  /** `work` stores the card, and gives it back, with what the bot has to know besides. */
  const onCard = <Input>(
    work: (input: Input, entity: BotJourneyEntity, turn: JourneyTurn, playbook: BotJourneyPlaybook) => Written,
  ) =>
    writing((input: Input & { key: string }, { turn, journey }) => {
      const playbook = playbookOf(journey);
      const entity =
        rows.entityByKey(turn.scheduleId, keyOf(input.key)) ??
        refuse('NOT_FOUND', 'Nothing is tracked under this key. journey_track it first.');
      const { saved, note } = work(input, entity, turn, playbook);
      return { ...entityView(saved, playbook), ...note };
    });

  /** Gives what the bot is to know of it, besides the new card. */
  const admit = (entity: BotJourneyEntity, { turn, journey }: Call) => {
    const entities = rows.entities(turn.scheduleId);
    const isOptedOut = rows.optOuts.all().holdsOn(() => [...entities, entity]);
    const { suppressed, lost, won } = untracked(journey, entity.key, isOptedOut(entity));
    const { maxNewPerRun } = playbookOf(journey);
    if (suppressed) refuse('SUPPRESSED', 'This key opted out earlier. Never track or contact it again.');
    if (lost)
      refuse(
        'LOST',
        'This key was closed as lost earlier (its card was archived to make room). Never track or contact it again.',
      );
    if (turn.startedBefore + turn.run.tracked >= maxNewPerRun) {
      refuse(
        'NEW_LIMIT',
        `This run already started ${maxNewPerRun} new entities, the most one run may. Work the ones already tracked, or continue next run.`,
      );
    }
    const known = won && { hint: `${WON_EARLIER}: unless there is new work with it, set it to "won" again.` };
    if (entities.length < BOT_JOURNEY_MAX_ENTITIES) return { ...known };
    const oldest =
      evictionCandidate(entities) ??
      refuse(
        'FULL',
        `The journey already tracks ${BOT_JOURNEY_MAX_ENTITIES} open entities. Close some (won/lost) or ask the person to make room.`,
      );
    rows.archive(oldest);
    return { ...known, archived: entityList([oldest], journey.playbook, Date.now()), untrusted: true };
  };

  return {
    botSetPlaybook: writing(
      (input: { stages: Stage[] } & Maybe<{ fields: BotJourneyField[]; maxNewPerRun: number }>, { turn, journey }) => {
        if (journey.playbook) {
          refuse(
            'PLAYBOOK_LOCKED',
            'This journey already has a playbook. You can only ADD stages and fields to it (journey_playbook_extend); work with what it has.',
          );
        }
        const playbook = buildPlaybook({ ...input, stages: input.stages.map(inMinutes) }, 'bot', Date.now());
        rows.change(turn.scheduleId, { playbook, enabled: true });
        return playbookView(playbook);
      },
    ),

    botExtendPlaybook: writing(
      ({ stages = [], fields = [] }: Maybe<{ stages: Stage[]; fields: BotJourneyField[] }>, { turn, journey }) => {
        const old = playbookOf(journey);
        if (stages.length + fields.length === 0) refuse('INVALID', 'Pass at least one new stage or field.');
        const { playbook, ...added } = extendPlaybook(old, { stages: stages.map(inMinutes), fields }, Date.now());
        if (added.addedStages.length + added.addedFields.length > 0) rows.change(turn.scheduleId, { playbook });
        return { ...added, ...playbookView(playbook) };
      },
    ),

    botLookup: reading((input: { key: string }, { turn, journey }) => {
      const key = keyOf(input.key);
      const entity = rows.entityByKey(turn.scheduleId, key);
      if (!entity) return { found: false, ...untracked(journey, key, rows.optOuts.all().has(key)) };
      const nextStage = nextStageOf(journey.playbook, entity.stageId);
      const wasWon = entity.status === 'active' && untracked(journey, key, false).won; // its new card says nothing of that
      return {
        found: true,
        ...(wasWon && { hint: `${WON_EARLIER}, unless there is new work with it.` }),
        ...entityView(entity, journey.playbook),
        canAct: verdict(() => checkAction(entity, turn.actionsByEntity.get(entity.id) ?? 0, Date.now())),
        canAdvance: verdict(() => checkAdvance(entity, playbookOf(journey), nextStage, turn.run.runNumber, Date.now())),
        nextStage,
      };
    }),

    botList: reading(
      (
        {
          due,
          stage,
          status,
          limit = 20,
        }: Maybe<{ due: boolean; stage: string; status: BotJourneyStatus; limit: number }>,
        { turn, journey: { playbook } },
      ) => {
        const now = Date.now();
        const all = rows.entities(turn.scheduleId);
        const matches = (due ? rankDue(all, playbook, now) : newestFirst(all)).filter(
          (entity) => (stage ?? entity.stageId) === entity.stageId && (status ?? entity.status) === entity.status,
        );
        const shown = matches.slice(0, limit);
        const counts = journeyCounts(all, playbook, now);
        return {
          total: matches.length,
          shown: shown.length,
          counts,
          entities: entityList(shown, playbook, now),
          untrusted: true,
        };
      },
    ),

    botTrack: writing((input: { key: string; label: string } & Maybe<CardTexts>, call) => {
      const { scheduleId, botId, begunAt, run } = call.turn;
      const playbook = playbookOf(call.journey);
      const key = keyOf(input.key);
      const known = rows.entityByKey(scheduleId, key);
      const { fields, changed } = mergeFields(playbook.fields, known?.fields ?? {}, input.fields);
      const now = Date.now();
      if (known) {
        checkBotStatus(known);
        const { entity, note } = rewrite(known, { ...known, fields });
        const saved = changed.length > 0 ? rows.saveEntity({ ...entity, updatedAt: now }) : known;
        return { created: false, ...entityView(saved, playbook), ...note };
      }
      const entity: BotJourneyEntity = {
        id: randomUUID(),
        scheduleId,
        botId,
        key,
        label: sanitizeOneLine(input.label, BOT_JOURNEY_LABEL_MAX) || cutText(key, BOT_JOURNEY_LABEL_MAX),
        notes: sanitizeOneLine(input.notes ?? '', BOT_JOURNEY_NOTES_MAX),
        fields,
        stageId: playbook.stages[0]!.id,
        stageEnteredAt: begunAt,
        status: 'active',
        nextActionAt: null,
        lastStepRun: run.runNumber, // being tracked is its step of this run
        timeline: [],
        compacted: null,
        corrections: {},
        origin: 'bot',
        createdAt: now,
        updatedAt: now,
      };
      const news = admit(entity, call);
      const saved = rows.saveEntity(appendEvent(entity, run.runNumber, 'tracked'));
      run.tracked++;
      return { created: true, ...entityStanding(saved), ...news }; // the bot has just written the rest itself
    }),

    botRecord: onCard(
      (
        input: { type: 'action' | 'observation'; text: string } & Maybe<{ outcome: string }>,
        entity,
        { run, actionsByEntity },
      ) => {
        const isAction = input.type === 'action';
        const actions = actionsByEntity.get(entity.id) ?? 0;
        if (isAction) checkAction(entity, actions, Date.now());
        else checkTouch(entity);
        const text =
          sanitizeOneLine(input.text, BOT_JOURNEY_TEXT_MAX) ||
          refuse('INVALID', 'Say what was done or seen, in one short line.');
        const outcome = sanitizeOneLine(input.outcome ?? '', BOT_JOURNEY_OUTCOME_MAX) || null;
        const saved = rows.saveEntity(
          appendEvent(isAction ? { ...entity, nextActionAt: null } : entity, run.runNumber, input.type, text, outcome),
        );
        if (isAction) actionsByEntity.set(entity.id, actions + 1);
        run[isAction ? 'actions' : 'observations']++;
        return { saved };
      },
    ),

    botAdvance: onCard(
      ({ toStage, note = '' }: { toStage: string } & Maybe<{ note: string }>, entity, { begunAt, run }, playbook) => {
        checkAdvance(entity, playbook, toStage, run.runNumber, Date.now());
        const moved = {
          ...entity,
          stageId: toStage,
          stageEnteredAt: begunAt,
          nextActionAt: null,
          lastStepRun: run.runNumber,
        };
        const saved = rows.saveEntity(
          appendEvent(moved, run.runNumber, 'advanced', sanitizeOneLine(note, BOT_JOURNEY_TEXT_MAX)),
        );
        run.advanced++;
        return { saved };
      },
    ),

    botUpdate: onCard(
      (input: Maybe<CardTexts & { status: BotJourneyStatus; waitHours: number }>, old, { begunAt, run }, playbook) => {
        const { status = old.status, waitHours, notes = old.notes, label = old.label } = input;
        if ((input.status ?? waitHours ?? input.notes ?? input.label ?? input.fields) === undefined) {
          refuse('INVALID', 'Pass at least one of status, waitHours, notes, label, fields.');
        }
        checkBotStatus(old, status);
        const ended = status === old.status ? null : endedByPerson(old, status);
        if (ended !== null) {
          refuse(
            'INVALID',
            `The user has taken "${status}" back on ${iso(ended)}, and only they set it again. Record what speaks for it as an observation.`,
          );
        }
        const wanted: BotJourneyEntity = {
          ...old,
          fields: mergeFields(playbook.fields, old.fields, input.fields).fields,
          notes: sanitizeOneLine(notes, BOT_JOURNEY_NOTES_MAX),
          label: sanitizeOneLine(label, BOT_JOURNEY_LABEL_MAX) || refuse('INVALID', 'A label cannot be empty.'),
          updatedAt: Date.now(),
        };
        const { note, ...rewritten } = rewrite(old, wanted);
        let { entity } = rewritten;
        if (status !== old.status) {
          const words = writeChanges({ kind: 'botStatus', from: old.status, to: status });
          entity = appendEvent(withStatus(entity, status, 'bot'), run.runNumber, 'status', words);
        }
        const at = waitHours && postpone(old, waitHours, begunAt);
        if (at && at !== old.nextActionAt) {
          entity = appendEvent(
            { ...entity, nextActionAt: at },
            run.runNumber,
            'edited',
            writeChanges({ kind: 'postponed', at }),
          );
        }
        const saved = rows.saveStatus(old, entity);
        if (status !== old.status) run.statusChanges++;
        return { saved, note };
      },
    ),
  };
};
export type BotOperations = ReturnType<typeof botOperations>;
