import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import {
  BOT_HARNESS_MAX_FACTS,
  BOT_HARNESS_MAX_RUNS,
  BotHarness,
  type BotHarnessFactCreateInput,
  type BotHarnessFactPatch,
  type BotHarnessRun,
  emptyBotHarness,
} from '@halvek/shared/domain/bot/harness';
import { definedOnly } from '@halvek/shared/values';
import { BotError } from '../../state/core/errors.ts';
import type { AppState } from '../../state/index.ts';
import type { TurnHook } from '../contract.ts';
import { notFound, requireSchedule, scheduleOfConversation } from '../schedules/find.ts';
import { appendRun, type RunNumbers } from '../schedules/runNumbers.ts';
import { say } from '../schedules/texts.ts';
import { compileHarnessBlock } from './block.ts';
import {
  applyHarnessUpdate,
  lowestValue,
  newFact,
  NO_CHANGES,
  parseHarnessUpdate,
  sanitizeFactText,
  stillTakenBack,
  takeBack,
} from './update.ts';

type State = Pick<AppState, 'botHarnesses' | 'bots'>;

const now = () => new Date().toISOString();
const invalid = (message: string): never => {
  throw new BotError(BOT_ERROR_CODES.SCHEDULE_INVALID, message);
};
const cleanText = (text: string) => sanitizeFactText(text) || invalid(say('noText'));

/** The notes of each schedule: every run gets them, and may write back. The person can edit them all. */
export class HarnessEngine implements TurnHook {
  readonly #state: State;
  readonly #numbers: RunNumbers;
  /** By run. */
  readonly #pending = new Map<
    string,
    { scheduleId: string } & Pick<BotHarnessRun, 'runNumber' | 'trigger' | 'injectedFacts'>
  >();

  constructor(state: State, numbers: RunNumbers) {
    this.#state = state;
    this.#numbers = numbers;
  }

  get(scheduleId: string): BotHarness {
    const { botId } = requireSchedule(this.#state.bots, scheduleId);
    return this.#state.botHarnesses.getBotHarness(scheduleId) ?? emptyBotHarness(scheduleId, botId, now());
  }

  createFact({ scheduleId, kind, text }: BotHarnessFactCreateInput): BotHarness {
    const harness = this.get(scheduleId);
    const fact = newFact(harness, { kind, text: cleanText(text), origin: 'user', sourceRun: 0 }, now());
    const isFull = harness.facts.length >= BOT_HARNESS_MAX_FACTS;
    const evicted = isFull && (lowestValue(harness.facts) ?? invalid(say('factsFull', { max: BOT_HARNESS_MAX_FACTS })));
    return this.#save({ ...harness, facts: [...harness.facts.filter((other) => other !== evicted), fact] });
  }

  updateFact(scheduleId: string, factId: string, patch: BotHarnessFactPatch): BotHarness {
    const { harness, at } = this.#find(scheduleId, factId);
    const old = harness.facts[at]!;
    const fact = { ...old, ...definedOnly(patch), updatedAt: now() };
    const text = cleanText(fact.text);
    const isCorrected = text !== old.text || fact.kind !== old.kind;
    const theirs = isCorrected && ({ origin: 'user', writtenAt: fact.updatedAt } as const);
    return this.#save({
      ...harness,
      facts: harness.facts.with(at, { ...fact, text, ...theirs }),
      takenBack: text === old.text ? harness.takenBack : takeBack(harness.takenBack, old.text),
    });
  }

  deleteFact(scheduleId: string, factId: string): BotHarness {
    const { harness, at } = this.#find(scheduleId, factId);
    const takenBack = takeBack(harness.takenBack, harness.facts[at]!.text);
    return this.#save({ ...harness, facts: harness.facts.toSpliced(at, 1), takenBack });
  }

  clear(scheduleId: string): BotHarness {
    this.#numbers.startAgain(scheduleId);
    return this.#save({ ...this.get(scheduleId), facts: [], takenBack: [], runs: [], lastInjected: null });
  }

  setEnabled(scheduleId: string, enabled: boolean): BotHarness {
    return this.#save({ ...this.get(scheduleId), enabled });
  }

  beginTurn({ runId, conversationId, trigger }: Parameters<TurnHook['beginTurn']>[0]): string | null {
    try {
      const scheduleId = scheduleOfConversation(this.#state.bots, conversationId)?.id;
      if (!scheduleId) return null;
      const harness = this.get(scheduleId);
      if (!harness.enabled) {
        this.#pending.delete(runId);
        if (harness.lastInjected !== null) this.#save({ ...harness, lastInjected: null });
        return null;
      }
      const { text, injected } = compileHarnessBlock(harness);
      const runNumber = this.#numbers.of(scheduleId, runId);
      this.#pending.set(runId, { scheduleId, runNumber, trigger, injectedFacts: injected });
      this.#save({ ...harness, lastInjected: text });
      return text;
    } catch (error) {
      console.error('[bots] harness could not be compiled:', error);
      return null;
    }
  }

  endTurn(runId: string, { status, text }: Parameters<TurnHook['endTurn']>[1]): void {
    const turn = this.#pending.get(runId);
    this.#pending.delete(runId);
    this.#numbers.end(runId);
    if (!turn || !this.#state.bots.getBotSchedule(turn.scheduleId)) return;
    try {
      const harness = this.get(turn.scheduleId); // anew: the person may have pinned or added a note meanwhile
      const { runNumber, trigger } = turn;
      const run = { runNumber, now: now(), personWasThere: trigger === 'chat' };
      const update = parseHarnessUpdate(status === 'ok' ? text : '');
      const { counts, facts } = applyHarnessUpdate(harness, update, run);
      this.#record({ ...harness, facts }, { ...turn, ...counts, status, at: run.now });
    } catch (error) {
      console.error('[bots] harness update failed:', error);
    }
  }

  /** A firing that never became a turn. It never fails. */
  recordRun(scheduleId: string, status: BotHarnessRun['status'], trigger: BotHarnessRun['trigger']): void {
    try {
      const harness = this.#state.bots.getBotSchedule(scheduleId) && this.get(scheduleId);
      if (!harness?.enabled) return;
      const runNumber = this.#numbers.reserve(scheduleId);
      this.#record(harness, { ...NO_CHANGES, runNumber, at: now(), status, trigger, injectedFacts: 0 });
    } catch (error) {
      console.error('[bots] harness run could not be recorded:', error);
    }
  }

  /** Its turn has ended well, but the schedule knows what it lacked. It never fails. */
  correctRun(scheduleId: string, status: BotHarnessRun['status']): void {
    try {
      const schedule = this.#state.bots.getBotSchedule(scheduleId);
      if (!schedule) return;
      const harness = this.get(scheduleId);
      const at = harness.runs.findLastIndex((run) => run.trigger !== 'chat' && run.status === 'ok');
      const run = harness.runs[at];
      if (!run || Date.parse(run.at) < (schedule.lastRunAt ?? 0)) return; // learning was off
      this.#save({ ...harness, runs: harness.runs.with(at, { ...run, status }) });
    } catch (error) {
      console.error('[bots] harness run could not be corrected:', error);
    }
  }

  #find(scheduleId: string, factId: string) {
    const harness = this.get(scheduleId);
    const at = harness.facts.findIndex(({ id }) => id === factId);
    return at < 0 ? notFound('fact', factId) : { harness, at };
  }

  #record(harness: BotHarness, run: BotHarnessRun): void {
    this.#save({ ...harness, runs: appendRun(harness.runs, run, BOT_HARNESS_MAX_RUNS) });
  }

  /** Parsed first: the repository takes anything, but would not read it back. */
  #save(changed: BotHarness): BotHarness {
    const harness = BotHarness.parse({ ...changed, takenBack: stillTakenBack(changed), updatedAt: now() });
    this.#state.botHarnesses.putBotHarness(harness);
    this.#state.bots.pushBotEvent({ type: 'harness.updated', scheduleId: harness.scheduleId });
    return harness;
  }
}
