interface Run {
  runNumber: number;
}

/** Numbers a schedule's runs. One that is under way is not stored yet, and must not share its number with the next. */
export class RunNumbers {
  readonly #reserved = new Map<string, number>();

  /** A run that a kill has cut off is not among the stored ones, but may have left its number elsewhere: the `trace`. */
  reserve(scheduleId: string, stored: readonly Run[], trace: readonly Run[] = []): number {
    const used = [...stored.slice(-1), ...trace].reduce((most, { runNumber }) => Math.max(most, runNumber), 0);
    const next = Math.max(used, this.#reserved.get(scheduleId) ?? 0) + 1;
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
