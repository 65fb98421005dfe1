/** All but the collecting of evidence. Its code and its figures are read at the first use. */
import type { EvolutionActor } from '@halvek/shared/domain/evolution/candidate';
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import type { Input } from '@halvek/shared/ipc/channels/index';
import type { EvolutionContext } from './contract.ts';
import { onExecutionSettled, requestAnalysis } from './engine/analysis.ts';
import type { EngineContext } from './engine/contract.ts';
import { overlayForPane } from './engine/delivery.ts';
import { createJobs } from './engine/jobs.ts';
import { decideAsMaestro } from './engine/maestro.ts';
import { statusOf } from './engine/status.ts';
import { endInterruptedBenchmarks } from './engine/trial.ts';
import { EvolutionError } from './error.ts';
import type { EvolutionRuntime } from './runtime/contract.ts';
import { createActions } from './service/actions.ts';
import { noteWorkspaces } from './service/lessons.ts';
import { createViews } from './service/views.ts';
import type { MaestroDecision } from './tools.ts';

type Request = Input<'evolution:requestAnalysis'>;

export type EvolutionEngine = ReturnType<typeof engineOf>;
export type EvolutionService = Awaited<ReturnType<typeof loadEvolution>>;

const engineOf = (context: EngineContext) => ({
  requestAnalysis: (input: Request, actor: EvolutionActor) => requestAnalysis(context, input, actor),
  onExecutionSettled: (row: AgentExecution) => onExecutionSettled(context, row),
  decideAsMaestro: (decision: MaestroDecision) => decideAsMaestro(context, decision),
  status: (agentId: string) => statusOf(context, agentId),
  overlayForPane: (paneId: string) => overlayForPane(context, paneId),
});

/** Without a runtime there is no engine: agents are observed, but not analysed. */
export const loadEvolution = async (
  context: EvolutionContext,
  runtime: EvolutionRuntime | null,
  signal: AbortSignal,
) => {
  await context.repo.loadFigures();
  await noteWorkspaces(context).catch((error) =>
    console.error('[evolution] old lessons are told in no project:', error),
  );
  try {
    endInterruptedBenchmarks(context);
  } catch (error) {
    console.error('[evolution] an interrupted benchmark was not ended:', error); // its candidate can still be rejected
  }
  const actions = createActions(context);
  const jobs = createJobs(context, signal);
  const engine = runtime && engineOf({ ...context, runtime, actions, jobs, signal });
  return {
    ...createViews(context),
    ...actions,
    engine,

    requestAnalysis(input: Request) {
      context.repo.requireLineage(input.agentId);
      if (engine) return engine.requestAnalysis(input, 'user');
      const message = 'Evolution analysis is not available yet: the evolution engine has not shipped.';
      throw new EvolutionError('NOT_IMPLEMENTED', message);
    },

    async whenIdle(): Promise<void> {
      await jobs.whenIdle();
      await actions.settled();
    },
  };
};
