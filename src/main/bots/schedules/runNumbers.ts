import type { AppState } from '../../state/index.ts';

interface Run {
  runNumber: number;
}

/** Numbers a schedule's runs, alike in its notes and on its board. */
export class RunNumbers {
  readonly #state: Pick<AppState, 'botHarnesses' | 'botJourneys'>;
  /** By schedule: one that is under way is not stored yet, and must not share its number with the next. */
  readonly #reserved = new Map<string, number>();
  /** By run. */
  readonly #underWay = new Map<string, number>();

  constructor(state: Pick<AppState, 'botHarnesses' | 'botJourneys'>) {
    this.#state = state;
  }

  /** Until it ends, the run keeps it: whoever asks first has it reserved. */
  of(scheduleId: string, runId: string): number {
    const number = this.#underWay.get(runId) ?? this.reserve(scheduleId);
    this.#underWay.set(runId, number);
    return number;
  }

  end(runId: string): void {
    this.#underWay.delete(runId);
  }

  /** A run that a kill has cut off is not among the stored ones, but may have left its number on a card. */
  reserve(scheduleId: string): number {
    const { botHarnesses, botJourneys } = this.#state;
    const stored = [botHarnesses.getBotHarness(scheduleId), botJourneys.getBotJourney(scheduleId)];
    const onCards = botJourneys
      .listBotJourneyEntities(scheduleId)
      .flatMap(({ lastStepRun, timeline }) => [lastStepRun, ...timeline.map(({ runNumber }) => runNumber)]);
    const used = [...stored.map((row) => row?.runs.at(-1)?.runNumber ?? 0), ...onCards];
    const next = used.reduce((most, number) => Math.max(most, number), this.#reserved.get(scheduleId) ?? 0) + 1;
    this.#reserved.set(scheduleId, next);
    return next;
  }

  startAgain(scheduleId: string): void {
    this.#reserved.delete(scheduleId);
  }
}

/** The newest `max`, each number once. */
export const appendRun = <T extends Run>(runs: readonly T[], run: T, max: number): T[] =>
  [...runs.filter(({ runNumber }) => runNumber !== run.runNumber), run]
    .sort((a, b) => a.runNumber - b.runNumber)
    .slice(-max);
