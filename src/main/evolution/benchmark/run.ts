import type { BenchmarkCase } from '@halvek/shared/domain/evolution/candidate';
import type { AgentGenome } from '@halvek/shared/domain/evolution/genome';
import { exact } from '../judgement/numbers.ts';
import { type CaseRun, type EvolutionRuntime, MIN_CAP_USD, type Side } from '../runtime/contract.ts';
import type { PlannedCase } from './cases.ts';

export interface BenchmarkRun {
  cases: BenchmarkCase[];
  /** By the id of the case. */
  runs: Record<Side, Map<string, CaseRun>>;
  spentUsd: number;
}

interface BenchmarkOptions {
  cases: readonly PlannedCase[];
  runtime: Pick<EvolutionRuntime, 'runCase'>;
  genomes: Record<Side, AgentGenome>;
  budgetUsd: number;
  /** Asked before each run, with what there is so far. */
  goesOn?: (soFar: BenchmarkRun) => boolean;
}

export const storedCase = ({ task: _task, failureNotes: _notes, ...stored }: PlannedCase): BenchmarkCase => stored;

/** One run at a time, each with an even share of the money that is left. */
export const runBenchmark = async (options: BenchmarkOptions): Promise<BenchmarkRun> => {
  const { cases, runtime, genomes, budgetUsd, goesOn = () => true } = options;
  const run: BenchmarkRun = {
    cases: cases.map(storedCase),
    runs: { baseline: new Map(), candidate: new Map() },
    spentUsd: 0,
  };
  let runsLeft = cases.length * 2;
  for (const [index, { id: caseId, set, task, failureNotes }] of cases.entries()) {
    for (const side of ['baseline', 'candidate'] as const) {
      const usdLeft = budgetUsd - run.spentUsd;
      if (usdLeft <= 0 || !goesOn(run)) return run;
      const cap = Math.max(MIN_CAP_USD, usdLeft / runsLeft--);
      const made = await runtime.runCase({
        side,
        genome: genomes[side],
        set,
        caseId,
        task,
        failureNotes,
        budgetUsd: cap,
      });
      run.spentUsd = exact(run.spentUsd + made.usd);
      run.runs[side].set(caseId, made);
      run.cases[index]![side] = made.result;
    }
  }
  return run;
};
