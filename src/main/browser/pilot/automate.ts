/** Carries out a plan on one pane, within a budget. It opens links only as a single step does; any refusal ends it. */
import { randomBytes } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { cutText } from '@halvek/shared/values';
import { urlWithoutQuery } from '../../actionSafety/urlWithoutQuery.ts';
import type { PageProbe } from '../page/contract.ts';
import type { AutomatedPane, BrowserRun, BrowserStep } from './contract.ts';
import { SCROLL_DELTA } from './frame.ts';
import type { PlanStep } from './planner.ts';
import { settleMs } from './step.ts';
import type { Attempt, Recovery, Verdict, Verification } from './verifier.ts';

const MAX_LEDGER_URL_CHARS = 512;

const budgetFromEnv = (name: string, fallback: number, cap: number): number => {
  const value = Number(process.env[`EVU_OVIX_AUTOMATE_${name}`]);
  return Number.isFinite(value) && value >= 1 ? Math.min(cap, Math.round(value)) : fallback;
};
type Budget = ReturnType<typeof automateBudget>;
export const automateBudget = () => ({
  maxSteps: budgetFromEnv('MAX_STEPS', 6, 12),
  maxActions: budgetFromEnv('MAX_ACTIONS', 12, 24),
  maxAttemptsPerStep: budgetFromEnv('MAX_ATTEMPTS', 2, 3),
  wallClockMs: budgetFromEnv('WALL_MS', 60_000, 180_000),
});

/** Ends the run from wherever that is found out. */
class Ending extends Error {
  readonly outcome: BrowserRun['outcome'];
  constructor(outcome: BrowserRun['outcome']) {
    super(outcome);
    this.outcome = outcome;
  }
}

const wantsScroll = ({ plan }: BrowserStep) =>
  plan.reason === 'action_not_accelerated' && plan.telemetry.actionKind === 'scroll';

export const runBrowserAutomate = async (
  steps: PlanStep[],
  pane: AutomatedPane,
  verify: (attempt: Attempt) => Promise<Verification>,
  budget: Budget,
): Promise<BrowserRun> => {
  const startedAt = Date.now();
  const run: BrowserRun = {
    runId: randomBytes(6).toString('hex'),
    outcome: 'aborted',
    steps: [],
    finalProbe: null,
    budget: { stepsUsed: 0, actionsUsed: 0, elapsedMs: 0 },
    ovix: { asks: 0, model: null, upstreamMsTotal: 0 },
    refused: null,
  };

  const requireTime = () => {
    if (Date.now() - startedAt >= budget.wallClockMs) throw new Ending('exhausted');
  };
  const requireBudget = () => {
    if (run.budget.actionsUsed >= budget.maxActions) throw new Ending('exhausted');
    requireTime();
  };
  const countAsk = (upstreamMs: number | null | undefined) => {
    run.ovix.asks += 1;
    run.ovix.upstreamMsTotal += upstreamMs ?? 0;
  };
  const look = async (): Promise<PageProbe> => {
    const page = await pane.probe();
    if (!page) throw new Ending('aborted');
    return (run.finalProbe = page);
  };

  const makeAttempt = async (step: PlanStep, report: BrowserRun['steps'][number]): Promise<Recovery> => {
    const before = run.finalProbe!;
    let since = Date.now();
    /** Of what a page wrote, only the shortened address gets there. */
    const write = (
      { plan, followed, refused }: BrowserStep,
      verdict: Verdict,
      recovery: Recovery,
      scrolled = false,
    ) => {
      const { choiceConfidence: confidence, reachable: guard, relevance, relevanceLevel } = plan.telemetry;
      const upstreamMs = scrolled ? null : (plan.decision?.upstreamMs ?? null);
      pane.ledger({
        at: Date.now(),
        runId: run.runId,
        stepId: report.id,
        attempt: report.attempts,
        action: scrolled ? 'scroll' : followed ? 'navigate' : plan.kind === 'report' ? 'read' : 'none',
        url: cutText(urlWithoutQuery(run.finalProbe!.url), MAX_LEDGER_URL_CHARS),
        planKind: plan.kind,
        planReason: plan.reason,
        verdict,
        recovery,
        refusal: refused && {
          net: refused.net,
          reason: refused.reason,
        },
        ovix: {
          confidence,
          guard,
          relevance,
          relevanceLevel,
          upstreamMs,
        },
        elapsedMs: Date.now() - since,
      });
    };
    const take = async (): Promise<BrowserStep> => {
      since = Date.now();
      run.budget.actionsUsed += 1;
      const taken = await pane.step(step.goal, requireTime);
      countAsk(taken.plan.decision?.upstreamMs);
      run.ovix.model = taken.plan.decision?.model || run.ovix.model;
      run.finalProbe = taken.probe;
      report.acted ||= taken.followed !== null;
      if (!taken.refused) return taken;
      run.refused = taken.refused;
      write(taken, 'unknown', 'abort');
      throw new Ending('refused');
    };

    let taken = await take();
    if (wantsScroll(taken)) {
      requireBudget();
      since = Date.now();
      run.budget.actionsUsed += 1;
      await pane.scroll(SCROLL_DELTA, requireTime);
      await wait(settleMs());
      await look();
      write(taken, 'unknown', 'retry_same_step', true);
      requireBudget();
      taken = await take();
    }
    const tried = { step, before, after: taken.probe, plan: taken.plan, attempt: report.attempts };
    const { verdict, note, recovery, upstreamMs } = await verify({ ...tried, maxAttempts: budget.maxAttemptsPerStep });
    if (upstreamMs !== null) countAsk(upstreamMs);
    Object.assign(report, { verdict, note });
    write(taken, verdict, recovery);
    if (recovery === 'escalate') throw new Ending(verdict === 'blocked' ? 'blocked' : 'stuck');
    return recovery;
  };

  try {
    await look();
    for (const step of steps) {
      if (run.steps.length >= budget.maxSteps) throw new Ending('exhausted');
      requireBudget();
      const report = {
        id: ++run.budget.stepsUsed,
        intent: step.intent,
        attempts: 0,
        verdict: 'unknown',
        acted: false,
        note: null,
      };
      run.steps.push(report);
      do {
        requireBudget();
        report.attempts += 1;
      } while ((await makeAttempt(step, report)) === 'retry_same_step');
    }
    run.outcome = run.steps.at(-1)?.verdict === 'satisfied' ? 'reached' : 'exhausted';
  } catch (error) {
    run.outcome = error instanceof Ending ? error.outcome : 'aborted'; // the pane has gone
  }
  run.budget.elapsedMs = Date.now() - startedAt;
  return run;
};
