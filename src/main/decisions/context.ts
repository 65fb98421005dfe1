/** What every question to the decision engine is about: the work, and what the mission's squad offers for it. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { Mission } from '@halvek/shared/domain/mission';
import { findModelOption, type ModelOption, modelsForAdapter } from '@halvek/shared/domain/modelCatalog';
import { type Agent, resolveAgentModel, resolveModelPool, type Squad } from '@halvek/shared/domain/squad';
import type { AdmissionVerdict } from '../machineMemory/admission.ts';
import type { ReportStatus } from '../state/inbox/entry.ts';

export type DecisionAgent = Pick<Agent, 'id' | 'name' | 'shortLabel' | 'adapter' | 'model' | 'description'>;

export interface DecisionTask {
  title: string;
  description: string;
  cardId: string | null;
  taskType: string | null;
  acceptance: readonly string[];
}

/** The report of an executor that is judged. */
interface Evaluation {
  status: ReportStatus;
  summary: string;
  needsDecision: string | null;
  qaRoundTrips: number;
  attempts: number;
}

/** The only facts on memory that leave the machine: no id, path or name may join them. */
export interface PaneAdmissionFacts extends Pick<AdmissionVerdict, 'pressure' | 'basis'> {
  paneKind: 'agent' | 'shell';
  estimateMib: number;
  headroomMib: number;
  reserveMib: number;
  /** null: not counted. */
  openPanes: number | null;
  openPaneMib: number | null;
}

export interface DecisionContext {
  missionId: string;
  /** Without a squad there is nothing to choose from. */
  squadId: string | null;
  adapter: AdapterId;
  task: DecisionTask;
  availableModels: readonly ModelOption[];
  availableAgents: readonly DecisionAgent[];
  constraints: { usableAdapters: readonly AdapterId[]; defaultAdapter: AdapterId | null; remainingUsd: number | null };
  evaluation: Evaluation | null;
  admission?: PaneAdmissionFacts;
}

export interface ContextInput extends Pick<DecisionContext, 'adapter' | 'task'> {
  mission: Mission;
  squad: Squad | null;
  /** The model may move the pane to another program. */
  crossProvider?: boolean;
  catalogAgents: readonly Agent[];
  /** No usable adapter at all stands for no restriction. */
  constraints: Omit<DecisionContext['constraints'], 'remainingUsd'>;
  evaluation?: Evaluation;
  admission?: PaneAdmissionFacts;
}

export const buildDecisionContext = ({
  mission,
  squad,
  adapter,
  crossProvider = false,
  task,
  catalogAgents,
  constraints,
  evaluation,
  admission,
}: ContextInput): DecisionContext => ({
  missionId: mission.id,
  squadId: squad?.id ?? null,
  adapter,
  task,
  availableModels: squad ? modelCandidates(mission, squad, adapter, crossProvider && constraints.usableAdapters) : [],
  availableAgents: squad ? agentCandidates(mission, squad, catalogAgents) : [],
  constraints: { ...constraints, remainingUsd: mission.maxUsd === null ? null : mission.maxUsd - mission.usd },
  evaluation: evaluation ?? null,
  ...(admission && { admission }),
});

export const mayUse = (usableAdapters: readonly AdapterId[], adapter: AdapterId): boolean =>
  usableAdapters.length === 0 || usableAdapters.includes(adapter);

/** The models of the released pool that can run; where it has none for the adapter, all that the adapter has. */
const modelCandidates = (
  mission: Mission,
  squad: Squad,
  adapter: AdapterId,
  providers: readonly AdapterId[] | false,
): ModelOption[] => {
  const pool = resolveModelPool(mission.modelPool, squad.modelPool).flatMap((id) => findModelOption(id) ?? []);
  const across = providers ? pool.filter((model) => mayUse(providers, model.adapter)) : [];
  const own = pool.filter((model) => model.adapter === adapter);
  return [across, own].find(({ length }) => length > 0) ?? modelsForAdapter(adapter);
};

/** The squad's agents with the models that they have on this mission. */
const agentCandidates = (mission: Mission, squad: Squad, catalog: readonly Agent[]): DecisionAgent[] =>
  squad.agentIds.flatMap((agentId) => {
    const agent = catalog.find(({ id }) => id === agentId);
    if (!agent) return [];
    const { id, name, shortLabel, adapter, description } = agent;
    const model = resolveAgentModel(id, mission.agentModels, squad.agentModels) ?? agent.model;
    return [{ id, name, shortLabel, adapter, model, description }];
  });
