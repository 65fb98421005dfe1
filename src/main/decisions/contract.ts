/** What the tools ask when a pane is opened or reports, and what is kept of the answers. */
import type { AdapterId, Effort } from '@halvek/shared/domain/adapter';
import type { Mission } from '@halvek/shared/domain/mission';
import type { Agent, Squad } from '@halvek/shared/domain/squad';
import type { AdmissionVerdict } from '../machineMemory/admission.ts';
import type { ReportStatus, SuggestedNextAction } from '../state/inbox/entry.ts';

/** Gives the maestro a second opinion on a report. */
export interface ReportJudge {
  /** null: no opinion. What it decides it keeps in the log of decisions, under the site. */
  suggestNextAction(report: JudgedReport, site: DecisionSite): Promise<SuggestedNextAction | null>;
}

export interface JudgedReport {
  mission: Mission | null;
  squad: Squad | null;
  catalogAgents: readonly Agent[];
  adapter: AdapterId;
  /** What the reporting pane runs. */
  current: { model: string | null; agentId: string | null };
  evaluation: {
    status: ReportStatus;
    summary: string;
    needsDecision: string | null;
    /** How often the card has come back from its review. */
    qaRoundTrips: number;
    /** Which report on the card this is, from 1. */
    attempts: number;
  };
  task: { title: string; description: string; cardId: string | null; taskType: null; acceptance: string[] };
  constraints: { usableAdapters: AdapterId[]; defaultAdapter: null };
}

/** Chooses agent and model of a new pane, and may hold it back. A refusal leaves the choice to the fixed rules. */
export interface PaneDecisions {
  enabled(): boolean;
  routeAgent(
    request: RoutingFrame & { pinnedAdapter: AdapterId | null; crossProvider: boolean; suppressModelDecision: boolean },
  ): Promise<AgentRouting>;
  routeModel(
    request: RoutingFrame & { adapter: AdapterId; crossProvider: boolean; agent: Agent | null },
  ): Promise<ModelRouting>;
  admitPane(request: AdmissionFrame & { policy: AdmissionVerdict }): Promise<PaneAdmissionResult>;
}

export interface RoutingFrame {
  mission: Mission | null;
  squad: Squad | null;
  catalogAgents: readonly Agent[];
  effort: Effort | null;
  card: { id: string; title: string; description: string } | null;
  constraints: { usableAdapters: AdapterId[]; defaultAdapter: AdapterId | null };
}

export interface AdmissionFrame extends RoutingFrame {
  adapter: AdapterId;
  paneKind: 'agent' | 'shell';
  agent: Agent | null;
  openPanes: number | null;
  openPaneBytes: number | null;
}

interface Routing {
  refusal: string | null;
  candidatesOffered: string[];
  confidence: number | null;
  guard: number | null;
  latencyMs: number | null;
}

export interface ModelRouting extends Routing {
  model: string | null;
  /** Where the pane moves to, when it may. */
  adapter?: AdapterId;
}

export interface AgentRouting extends Routing {
  agentId: string | null;
  /** The model that the same question has answered. */
  model: (ModelRouting & { frameAdapter: AdapterId; crossProvider: boolean }) | null;
}

export interface PaneAdmissionResult extends Routing {
  verdict: AdmissionVerdict;
  /** What the engine has said. */
  outcome: 'admit' | 'defer' | null;
}

export interface OutcomeEvaluation {
  verdict: SuggestedNextAction['verdict'] | null;
  refusal: string | null;
  downgraded: SuggestedNextAction['downgraded'];
  suggestedModel: string | null;
  suggestedAgent: string | null;
  /** What the maestro may change to. */
  alternatives: string[];
  confidence: number | null;
  guard: number | null;
  latencyMs: number | null;
}

/** Where a decision was taken. */
export interface DecisionSite {
  workspaceId: string | null;
  missionId: string | null;
  squadId: string | null;
  adapter: AdapterId;
  agentId: string | null;
  taskType: null;
  cardId: string | null;
  paneId: string | null;
}

/** Keeps what was decided. It never fails. */
export interface Recorder {
  recordModelRouting(site: DecisionSite, result: ModelRouting): void;
  recordAgentRouting(site: DecisionSite, result: AgentRouting): void;
  recordEvaluation(site: DecisionSite, result: OutcomeEvaluation): void;
  recordPaneAdmission(site: DecisionSite, result: PaneAdmissionResult): void;
  recordEnforcement(
    site: DecisionSite,
    override: {
      decision: 'which_agent' | 'which_model';
      enforcement: 'agent_dropped' | 'model_reallocated';
      chosen: string;
      replacedWith: string | null;
    },
  ): void;
}
