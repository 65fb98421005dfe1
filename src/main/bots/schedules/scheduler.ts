import { randomUUID } from 'node:crypto';
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import type { BotJourney } from '@halvek/shared/domain/bot/journey';
import {
  type BotSchedule,
  type BotScheduleInput,
  botScheduleIntervalMs,
  type BotSchedulePatch,
} from '@halvek/shared/domain/bot/schedule';
import { definedOnly } from '@halvek/shared/values';
import type { Bots } from '../../state/bots/index.ts';
import type { BotJourneyRepository } from '../../state/core/repository.ts';
import { BotError } from '../../state/core/errors.ts';
import type { AppState } from '../../state/index.ts';
import type { BotRuns } from '../contract.ts';
import { failureOf } from '../failure.ts';
import { notFound, requireSchedule } from './find.ts';
import { failedOutcome, hasDoneNothing, type Outcome, scheduleOutcomeOf } from './outcome.ts';

/** A longer delay would fire at once. */
const MAX_TIMER_MS = 2 ** 31 - 1;
/** A clock that is wrong as the machine starts has been set by then: what was planned rightly would move into the past. */
const CLOCK_LOOK_MS = 10 * 60_000;
/** The machine slept or the app was closed as the run fell due: there may be no network yet. */
const MISSED_MS = 5000;
const NEXT_TRY_MS = 2 * 60_000;

type Trigger = 'schedule' | 'manual';

interface SchedulerOptions {
  records: Bots;
  journeys: Pick<BotJourneyRepository, 'getBotJourney'>;
  bots: Pick<BotRuns, 'send' | 'runEnding'>;
  durably: AppState['durably'];
  /** What a run had to do without, in words for the person. */
  missingFor: (runId: string) => string | null;
  /** A firing that never became a turn. */
  recordHarnessRun: (scheduleId: string, status: 'skipped_busy' | 'failed', trigger: Trigger) => void;
  /** For a run that has ended and is not "ok": the person sees both results. */
  correctHarnessRun: (scheduleId: string, status: Outcome['lastStatus']) => void;
}

const nextRun = ({ enabled, every }: Pick<BotSchedule, 'enabled' | 'every'>) =>
  enabled ? Date.now() + botScheduleIntervalMs(every) : null;
const isDue = (schedule: BotSchedule | null) =>
  schedule?.enabled && schedule.nextRunAt !== null && schedule.nextRunAt <= Date.now();

/** Whether a run may follow at once on one that was cut off: each column has a wait, so nobody on the board takes two steps. */
const isRepeatable = (journey: BotJourney | null) =>
  journey?.enabled && journey.playbook?.stages.slice(0, -1).every(({ minWaitMinutes }) => minWaitMinutes > 0);

/** Sends each schedule's briefing to its bot when it is due, by one timer, and keeps how that went. */
export class BotScheduler {
  readonly #options: SchedulerOptions;
  readonly #records: Bots;
  /** By schedule: its last run, whose ending alone may write the row. */
  readonly #awaiting = new Map<string, string>();
  #phase: 'new' | 'started' | 'stopped' = 'new';
  #timer: NodeJS.Timeout | undefined;
  #clockLooks: NodeJS.Timeout | undefined;

  constructor(options: SchedulerOptions) {
    this.#options = options;
    this.#records = options.records;
  }

  /** What fell due while the app was closed fires now, once. What the end of the app has cut off may come again. */
  start(): void {
    if (this.#phase === 'new') {
      this.#phase = 'started';
      this.#clockLooks = setInterval(() => this.#replan(), CLOCK_LOOK_MS).unref();
      for (const { id, lastStatus } of this.#records.listBotSchedules())
        if (lastStatus === 'interrupted' && isRepeatable(this.#options.journeys.getBotJourney(id))) this.#tryAgain(id);
    }
    this.arm();
  }

  /** A run that is under way stays "interrupted", as after a kill. */
  stop(): void {
    this.#awaiting.clear();
    this.#phase = 'stopped';
    clearInterval(this.#clockLooks);
    this.arm();
  }

  /** Also after the machine has slept: a timer does not count that time. */
  arm(): void {
    clearTimeout(this.#timer);
    const times = this.#records
      .listBotSchedules()
      .flatMap(({ enabled, nextRunAt }) => (enabled ? (nextRunAt ?? []) : []));
    if (this.#phase !== 'started' || times.length === 0) return;
    const delay = Math.min(Math.max(Math.min(...times) - Date.now(), 0), MAX_TIMER_MS);
    this.#timer = setTimeout(() => void this.#tick(), delay).unref();
  }

  create(input: BotScheduleInput): BotSchedule {
    this.#records.requireBot(input.botId);
    const now = Date.now();
    const schedule = this.#save({
      ...input,
      id: randomUUID(),
      conversationId: null,
      createdAt: now,
      updatedAt: now,
      lastRunAt: null,
      nextRunAt: nextRun(input),
      lastStatus: null,
      lastError: null,
      runCount: 0,
    });
    this.arm();
    return schedule;
  }

  /** A new name or briefing keeps the planned time. */
  update(scheduleId: string, patch: BotSchedulePatch): BotSchedule {
    const old = requireSchedule(this.#records, scheduleId);
    const next = { ...old, ...definedOnly(patch), updatedAt: Date.now() };
    const keepsPace =
      next.enabled === old.enabled && next.every.value === old.every.value && next.every.unit === old.every.unit;
    const schedule = this.#save({ ...next, nextRunAt: (keepsPace ? old.nextRunAt : null) ?? nextRun(next) });
    this.arm();
    return schedule;
  }

  /** The schedule's conversation stays. */
  delete(scheduleId: string): void {
    this.afterRemoval([this.#records.removeBotSchedule(scheduleId) ?? notFound('schedule', scheduleId)]);
  }

  /** For schedules that the state has removed, as with their bot. */
  afterRemoval(schedules: readonly BotSchedule[]): void {
    const at = Date.now();
    for (const { id: scheduleId, botId } of schedules) {
      this.#awaiting.delete(scheduleId);
      this.#records.pushBotEvent({ type: 'schedule.deleted', scheduleId, botId, at });
    }
    this.arm();
  }

  /** Also a paused one. `runId` is null when no run has started. */
  async runNow(scheduleId: string): Promise<{ schedule: BotSchedule; runId: string | null }> {
    if (this.#phase === 'stopped')
      throw new BotError(BOT_ERROR_CODES.UNAVAILABLE, 'The bot scheduler is shutting down.');
    const runId = await this.#fire(requireSchedule(this.#records, scheduleId), 'manual');
    this.arm();
    return { schedule: requireSchedule(this.#records, scheduleId), runId };
  }

  /** No run is planned further ahead than its interval, unless the clock was wrong then: it would not come for years. */
  #replan(): void {
    for (const schedule of this.#records.listBotSchedules()) {
      const latest = nextRun(schedule);
      if (latest === null || schedule.nextRunAt === null || schedule.nextRunAt <= latest) continue;
      this.#change(schedule.id, { nextRunAt: latest });
      this.arm();
    }
  }

  async #tick(): Promise<void> {
    for (const { id } of this.#records.listBotSchedules()) {
      const schedule = this.#records.getBotSchedule(id); // during the last send it may have been paused, deleted or run
      if (this.#phase !== 'started' || !isDue(schedule)) continue;
      await this.#options.durably(() => this.#fire(schedule!, 'schedule')); // after a kill it would still be due
    }
    this.arm();
  }

  /** Ends when the run has started, and never fails. The next run counts from now, not from the planned time. */
  async #fire(schedule: BotSchedule, trigger: Trigger): Promise<string | null> {
    const { id } = schedule;
    const { bots, recordHarnessRun, correctHarnessRun, missingFor } = this.#options;
    const wasMissed = trigger === 'schedule' && Date.now() - schedule.nextRunAt! > MISSED_MS;
    this.#change(id, { lastRunAt: Date.now(), nextRunAt: nextRun(schedule) });
    try {
      const conversationId = this.#conversationOf(schedule);
      const { runId } = await bots.send({ conversationId, text: schedule.briefing, trigger });
      const runCount = (this.#records.getBotSchedule(id)?.runCount ?? 0) + 1;
      // Nobody could say so after a kill. Until the run ends, it shows as running.
      this.#change(id, { runCount, lastStatus: 'interrupted', lastError: null });
      this.#awaiting.set(id, runId);
      void bots.runEnding(runId).then((ending) => {
        if (this.#awaiting.get(id) !== runId) return;
        this.#awaiting.delete(id);
        const outcome = scheduleOutcomeOf(ending, missingFor(runId));
        this.#change(id, outcome);
        if (outcome.lastStatus !== 'ok') correctHarnessRun(id, outcome.lastStatus);
        if (wasMissed && hasDoneNothing(ending)) this.#tryAgain(id);
      });
      return runId;
    } catch (error) {
      const failure = failureOf(error);
      const isBusy = failure.code === BOT_ERROR_CODES.BUSY;
      const outcome: Outcome = isBusy ? { lastStatus: 'skipped_busy', lastError: null } : failedOutcome(failure);
      if (!isBusy) console.warn(`[bots] schedule ${id} failed: ${failure.message}`);
      recordHarnessRun(id, isBusy ? 'skipped_busy' : 'failed', trigger);
      if (!this.#awaiting.has(id)) this.#change(id, outcome); // else its own run is under way, and will tell
      return null;
    }
  }

  /** Once, as that run comes in time; never for one that was paused meanwhile. */
  #tryAgain(scheduleId: string): void {
    const planned = this.#records.getBotSchedule(scheduleId)?.nextRunAt;
    if (!planned) return;
    this.#change(scheduleId, { nextRunAt: Math.min(planned, Date.now() + NEXT_TRY_MS) });
    this.arm();
  }

  /** The conversation is on the row before anything is sent: notes and journey find their schedule by it. */
  #conversationOf({ id, botId, name, conversationId }: BotSchedule): string {
    if (conversationId && this.#records.getBotConversation(conversationId)) return conversationId;
    const made = this.#records.createBotConversation(botId, name);
    this.#change(id, { conversationId: made.id });
    return made.id;
  }

  /** On the row as it is now; nothing when that is gone, or after the stop. */
  #change(scheduleId: string, fields: Partial<BotSchedule>): void {
    const schedule = this.#records.getBotSchedule(scheduleId);
    if (schedule && this.#phase !== 'stopped') this.#save({ ...schedule, ...fields, updatedAt: Date.now() });
  }

  #save(schedule: BotSchedule): BotSchedule {
    this.#records.upsertBotSchedule(schedule);
    this.#records.pushBotEvent({ type: 'schedule.updated', schedule, at: Date.now() });
    return schedule;
  }
}
