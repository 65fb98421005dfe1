import { BOT_JOURNEY_MAX_RUNS, type BotJourneyRun } from '@halvek/shared/domain/bot/journey';
import { botScheduleIntervalMs } from '@halvek/shared/domain/bot/schedule';
import type { BotSchedules } from '../../state/bots/index.ts';
import type { BotTurnContext, TurnHook } from '../contract.ts';
import { scheduleOfConversation } from '../schedules/find.ts';
import { appendRun } from '../schedules/runNumbers.ts';
import { startedByCutOff } from './pacing.ts';
import type { JourneyRows } from './rows.ts';
import { compileJourneyBlock, JOURNEY_OFFER } from './texts.ts';

/** What one run has done to its board. The caps of a run count in here. */
export interface JourneyTurn {
  scheduleId: string;
  botId: string;
  /** When its schedule fell due. Waits count from here: from a step later in the run, the next run would come too early. */
  begunAt: number;
  run: Omit<BotJourneyRun, 'at' | 'status'>;
  /** New cards of a run that was cut off, and whose place this one takes. */
  startedBefore: number;
  writes: number;
  actionsByEntity: Map<string, number>;
}

const NO_COUNTS = {
  injectedDue: 0,
  tracked: 0,
  actions: 0,
  observations: 0,
  advanced: 0,
  statusChanges: 0,
  refused: 0,
};

/** Every turn in a schedule's thread is told of its board, and may work on it while it lasts. */
export class JourneyTurns implements TurnHook {
  readonly #schedules: BotSchedules;
  readonly #rows: JourneyRows;
  readonly #open = new Map<string, JourneyTurn>();

  constructor(schedules: BotSchedules, rows: JourneyRows) {
    this.#schedules = schedules;
    this.#rows = rows;
  }

  /** A peer that helps in the run has no part in the board. */
  of({ runId, botId, delegationId }: BotTurnContext): JourneyTurn | null {
    const turn = delegationId === null ? this.#open.get(runId) : undefined;
    return turn?.botId === botId && this.#schedules.getBotSchedule(turn.scheduleId) ? turn : null;
  }

  beginTurn({ runId, conversationId, trigger }: Parameters<TurnHook['beginTurn']>[0]): string | null {
    const rows = this.#rows;
    try {
      const schedule = scheduleOfConversation(this.#schedules, conversationId);
      if (!schedule) return null;
      const { id: scheduleId, botId } = schedule;
      const journey = rows.get(scheduleId);
      if (journey.disabledByUser) return null;
      // A retry after a rate limit goes on where it was, so that no cap begins anew.
      const entities = rows.entities(scheduleId);
      const begunAt = (trigger === 'chat' ? null : schedule.lastRunAt) ?? Date.now();
      const since = begunAt - botScheduleIntervalMs(schedule.every); // the run before has begun earlier, unless it was cut off
      const turn = this.#open.get(runId) ?? {
        scheduleId,
        botId,
        begunAt,
        startedBefore: trigger === 'schedule' ? startedByCutOff(entities, journey.playbook, journey.runs, since) : 0,
        run: { ...NO_COUNTS, runNumber: rows.runNumbers.of(scheduleId, runId), trigger },
        writes: 0,
        actionsByEntity: new Map(),
      };
      this.#open.set(runId, turn);
      if (!journey.enabled) return JOURNEY_OFFER;
      const { text, injectedDue } = compileJourneyBlock(
        journey.playbook,
        entities,
        journey.runs,
        turn.startedBefore + turn.run.tracked,
        Date.now(),
      );
      turn.run.injectedDue = injectedDue;
      rows.change(scheduleId, { lastInjected: text });
      return text;
    } catch (error) {
      console.error('[bots] journey digest could not be compiled:', error);
      return null;
    }
  }

  endTurn(runId: string, { status }: Parameters<TurnHook['endTurn']>[1]): void {
    const turn = this.#open.get(runId);
    this.#open.delete(runId);
    this.#rows.runNumbers.end(runId);
    if (!turn || !this.#schedules.getBotSchedule(turn.scheduleId)) return;
    try {
      const { enabled, runs } = this.#rows.get(turn.scheduleId);
      const run = { ...turn.run, status, at: Date.now() };
      if (enabled) this.#rows.change(turn.scheduleId, { runs: appendRun(runs, run, BOT_JOURNEY_MAX_RUNS) });
    } catch (error) {
      console.error('[bots] journey run could not be recorded:', error);
    }
  }
}
