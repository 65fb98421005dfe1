import { type BenchmarkCase, BenchmarkCaseSet } from '@halvek/shared/domain/evolution/candidate';

export type BenchmarkRow = ReturnType<typeof benchmarkRows>[number];

/** One for each set that has cases. It has a trend once both sides have run them all. */
export const benchmarkRows = (all: readonly BenchmarkCase[]) =>
  BenchmarkCaseSet.options.flatMap((set) => {
    const cases = all.filter((one) => one.set === set);
    const tally = (side: 'baseline' | 'candidate') => ({
      done: cases.filter((one) => one[side] !== null).length,
      passed: cases.filter((one) => one[side] === 'pass').length,
    });
    const [baseline, candidate] = [tally('baseline'), tally('candidate')];
    const isComplete = baseline.done + candidate.done === 2 * cases.length;
    const trend = (['down', 'same', 'up'] as const)[Math.sign(candidate.passed - baseline.passed) + 1]!;
    return cases.length === 0 ? [] : { set, cases, baseline, candidate, trend: isComplete ? trend : null };
  });
