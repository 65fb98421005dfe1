/** Stands in for the model, to try the engine without spending anything. */
import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { BenchmarkCaseResult, BenchmarkCaseSet } from '@halvek/shared/domain/evolution/candidate';
import { count } from '@halvek/shared/schema';
import { z } from 'zod';
import { EvolutionRuntimeError, messageOf } from '../error.ts';
import {
  type CaseRequest,
  type CaseRun,
  type EvolutionRuntime,
  type ProposalRequest,
  ProposalResult,
} from './contract.ts';
import { validated } from './reply.ts';

const SideScript = z.object({
  results: z.partialRecord(z.enum([...BenchmarkCaseSet.options, 'default']), BenchmarkCaseResult).default({}),
  usd: z.number().min(0).default(0.01),
  durationMs: z.number().min(0).default(1000),
  tokens: count().default(1000),
  securityIssueOn: z.array(BenchmarkCaseSet).default([]),
});

const FakeEvolutionScript = z.object({
  proposal: z.unknown().optional(),
  proposalError: z.string().optional(),
  baseline: SideScript.prefault({}),
  candidate: SideScript.prefault({}),
  delayMs: z.int().min(0).max(60_000).default(0),
});
export type FakeEvolutionScript = z.input<typeof FakeEvolutionScript>;

const DEFAULT_BASELINE: z.infer<typeof SideScript>['results'] = { failure: 'fail', security: 'fail' };

export const loadFakeEvolutionScript = (path: string): FakeEvolutionScript => {
  let script: unknown;
  try {
    script = JSON.parse(readFileSync(path, 'utf8'));
  } catch (error) {
    throw new EvolutionRuntimeError(`EVU_EVOLUTION_SCRIPT: cannot read ${path}: ${messageOf(error)}`);
  }
  return validated(FakeEvolutionScript, script, `EVU_EVOLUTION_SCRIPT: ${path} is not an evolution script`);
};

const defaultProposal = ({ agentName, baseGenome, pattern: { label } }: ProposalRequest): ProposalResult => ({
  hypothesis: `${agentName} keeps hitting "${label}". An explicit pre-delivery check aimed at it should stop the recurrence.`,
  expectedImpact: `Fewer executions with "${label}" without raising cost.`,
  risks: ['A longer checklist can slow simple tasks down.'],
  successMetrics: [{ metric: 'qualityScore', direction: 'increase', target: null }],
  changes: [
    {
      field: 'instructions',
      after: [...baseGenome.instructions, `Before reporting done, verify the task against: ${label}.`],
    },
  ],
});

export class FakeEvolutionRuntime implements EvolutionRuntime {
  readonly name = 'fake';
  readonly calls: ({ kind: 'propose'; request: ProposalRequest } | { kind: 'case'; request: CaseRequest })[] = [];
  readonly #script: z.infer<typeof FakeEvolutionScript>;
  readonly #signal: AbortSignal | undefined;

  constructor(script: FakeEvolutionScript = {}, signal?: AbortSignal) {
    this.#script = FakeEvolutionScript.parse(script);
    this.#signal = signal;
  }

  async propose(request: ProposalRequest): Promise<ProposalResult> {
    await this.#receive({ kind: 'propose', request });
    const { proposal = defaultProposal(request), proposalError } = this.#script;
    if (proposalError !== undefined) throw new EvolutionRuntimeError(proposalError);
    return validated(ProposalResult, proposal, 'Fake proposal is invalid');
  }

  async runCase(request: CaseRequest): Promise<CaseRun> {
    await this.#receive({ kind: 'case', request });
    const { side, set, budgetUsd } = request;
    const { results: given, usd, durationMs, tokens, securityIssueOn } = this.#script[side];
    const results = side === 'baseline' && Object.keys(given).length === 0 ? DEFAULT_BASELINE : given;
    const result = results[set] ?? results.default ?? 'pass';
    return {
      result,
      usd: Math.min(usd, budgetUsd),
      durationMs,
      tokens,
      securityIssue: securityIssueOn.includes(set),
      note: `fake ${side} ${result} on ${set}`,
    };
  }

  async #receive(call: (typeof this.calls)[number]): Promise<void> {
    this.calls.push(call);
    if (this.#script.delayMs > 0) await sleep(this.#script.delayMs, undefined, { signal: this.#signal });
  }
}
