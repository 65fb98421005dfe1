/** What the state asks of services that are created after it. Each is attached once at start, and may be absent. */
import type { McpServerSpec } from '@halvek/adapters/mcp';
import type { BoardAttachment, BoardCard } from '@halvek/shared/domain/board';
import type { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import type { ContextEngineSettings } from '@halvek/shared/domain/contextEngine/settings';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { BrowserAnnotateState, BrowserAnnotation } from '@halvek/shared/domain/browserAnnotation';
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import type { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import type { FigmaSource, SupabaseConnection, VercelConnection } from '@halvek/shared/domain/integrations';
import type { Mission } from '@halvek/shared/domain/mission';
import type { Pane, PaneMetrics, PaneStatus } from '@halvek/shared/domain/pane';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import type { ProviderSubscriptionUsage } from '@halvek/shared/domain/subscriptionUsage';
import type { Task } from '@halvek/shared/domain/task';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { FigmaPromptEntry, SupabasePromptEntry, VercelPromptEntry } from '../../maestro/contract.ts';
import type { ContextLiveContext } from '../contextFeed/live.ts';

/** The project memory's ingestion: each call queues work and returns at once. */
export interface ContextHooks {
  onWorkspaceOpened(event: { workspaceId: string; workspacePath: string; at: number }): void;
  onProjectMemoryChanged(event: {
    workspaceId: string;
    workspacePath: string;
    tree: ProjectMemoryTree;
    at: number;
  }): void;
  onPaneToolUse(event: {
    workspaceId: string;
    missionId: string;
    paneId: string;
    tool: string;
    detail: string;
    at: number;
  }): void;
  onPaneClosed(event: {
    workspaceId: string;
    missionId: string | null;
    pane: Pane;
    cardIds: string[];
    at: number;
  }): void;
  onTaskChanged(event: { workspaceId: string; missionId: string; task: Task; at: number }): void;
  onCardChanged(event: {
    workspaceId: string;
    missionId: string;
    card: BoardCard;
    columnRole: BoardColumnRole | null;
    change: 'created' | 'updated' | 'moved' | 'deleted';
    at: number;
  }): void;
  onEvidence(event: {
    workspaceId: string;
    missionId: string;
    cardId: string;
    attachment: BoardAttachment;
    at: number;
  }): void;
  onReport(event: {
    workspaceId: string;
    missionId: string;
    paneId: string;
    cardId: string | null;
    status: string;
    summary: string;
    needsDecision: string | null;
    at: number;
  }): void;
  onMissionFinished(event: { workspaceId: string; mission: Mission; outcome: 'done' | 'aborted'; at: number }): void;
  onMemorySet(event: { workspaceId: string; missionId: string | null; key: string; value: string; at: number }): void;
}

export interface ContextEnginePort {
  readonly enabled: boolean;
  readonly settings: ContextEngineSettings;
  readonly hooks: ContextHooks;
  forgetPane(paneId: string): void;
  bootMemory(workspaceId: string, workspacePath: string, summary: string): Promise<string>;
  recycle: {
    canRecycle(
      missionId: string,
      now: number,
    ): { ok: true } | { ok: false; code: 'MISSION_PAUSED' | 'RATE_LIMITED'; message: string };
    brief(live: ContextLiveContext, resumeText: string): { text: string; tokens: number };
    record(entry: {
      missionId: string;
      at: number;
      contextTokens: number | null;
      limit: number | null;
      briefText: string;
      briefTokens: number;
      outcome: 'restarted' | 'refused' | 'paused';
      reason: string | null;
    }): void;
  };
}

/** Browser panes and the comments that a person pins to their pages. */
export interface BrowserPanesPort {
  setBounds(paneId: string, rect: { x: number; y: number; width: number; height: number }, visible: boolean): void;
  annotateState(paneId: string): BrowserAnnotateState;
  navigate(paneId: string, url: string): Promise<{ ok: true; url: string } | { ok: false; message: string }>;
  history(paneId: string, action: 'back' | 'forward' | 'reload'): { ok: boolean } | Promise<{ ok: boolean }>;
  answerPage(paneId: string, questionId: number, accept: boolean, text?: string): Promise<void>;
  setAnnotateMode(paneId: string, enabled: boolean): BrowserAnnotateState | Promise<BrowserAnnotateState>;
  updateAnnotation(paneId: string, id: string, comment: string): BrowserAnnotateState;
  removeAnnotation(paneId: string, id: string): BrowserAnnotateState;
  clearAnnotations(paneId: string, options?: { keepFiles?: boolean; ids?: string[] }): BrowserAnnotateState;
  annotations(paneId: string): BrowserAnnotation[];
  writeAnnotationsJson(paneId: string, pins: BrowserAnnotation[]): Promise<string | null>;
  formatAnnotationsMessage(pins: BrowserAnnotation[], options: { note?: string; jsonPath?: string | null }): string;
}

/** The assistant's agent. */
export interface HalvekPort {
  onPaneClosed(paneId: string): void;
  onWorkspaceClosed(workspaceId: string): void;
  shutdown(): Promise<void>;
}

export interface MemoryGovernorPort {
  /** Whether there is memory for one more pane. */
  admit(request: { adapter: Pane['adapter']; model: string; paneKind: 'agent' | 'shell' }): Promise<{
    admit: boolean;
    reason: string;
    suggestion: string;
  }>;
}

/** The relay through which agent programs reach our tools. */
export interface BridgePort {
  serverCommand(missionId: string): string[];
  serverEnv(): Record<string, string>;
}

/** Looks which agent CLIs this machine has. The keys of the settings make some of them ready. */
export type CliDetector = (keys: { openaiApiKey: string; geminiApiKey: string }) => Promise<CliInfo[]>;
/** The same for our own agent CLI. */
export type EvuProbe = () => Promise<Omit<CliInfo, 'adapter'>>;
/** Asks the ready CLIs which models the user's accounts have. */
export type ModelDiscoverer = (clis: readonly CliInfo[]) => Promise<AppSnapshot['discoveredModels']>;
export type UsageReader = () => ProviderSubscriptionUsage[];
export type MaestroSay = (missionId: string, line: string) => void;

/** The panes that echo what the maestros print. */
export interface MaestroPanesPort {
  push(missionId: string, chunk: string): void;
  setStatus(missionId: string, status: PaneStatus): void;
  /** Takes what the user types into such a pane. */
  attachMaestroSender(sender: (missionId: string, text: string) => boolean): void;
}

/** Notices a mission that has stopped moving. */
export interface MissionWatchdogPort extends Clock {
  touch(missionId: string, source?: 'mcp' | 'user' | 'report'): void;
  askUser(missionId: string, question: string): void;
  forget(missionId: string): void;
  /** The maestro's question that the user has not answered yet. */
  pendingDecision(missionId: string): unknown;
}

/** Finds cards at a gate whose reviewer is gone or stuck, and gives them to another. */
export interface QaRecoveryPort extends Clock {
  tick(): unknown;
  isQuarantined(pane: Pane): boolean;
}

/** Reads what a mission uses of the subscriptions' windows; not more often than it wants to. */
export interface MissionUsageSamplerPort extends Clock {
  sampleMission(mission: Mission): unknown;
}

/** What agent evolution observes. */
export interface EvidencePort {
  onPaneCreated(pane: Pane): void;
  onPaneClosed(pane: Pane): void;
  onPaneStatus(pane: Pane, previous: PaneStatus, next: PaneStatus): void;
  onPaneMetrics(pane: Pane, previous: PaneMetrics, next: PaneMetrics): void;
  onPaneMessage(paneId: string, source: 'user' | 'maestro'): void;
  onCardAssigned(cardId: string, paneId: string | null): void;
  onCardMoved(event: {
    cardId: string;
    fromRole: BoardColumnRole | null;
    toRole: BoardColumnRole | null;
    assigneeBefore: string | null;
  }): void;
  onSecurityVerdict(cardId: string, verdict: 'passed' | 'failed', gatePaneId: string | null): void;
  onReport(event: { paneId: string; cardId: string | null; status: string }): void;
  onMissionFinished(missionId: string, outcome: 'done' | 'aborted', abortedByBudget: boolean): void;
  /** Writes what is still waiting. */
  flush(): void;
}

export interface EvolutionServicePort {
  recordSettingsChange(before: EvolutionSettings, after: EvolutionSettings): void;
}

/** Analyses agents and proposes better versions of them. */
export interface EvolutionEnginePort {
  onExecutionSettled(execution: AgentExecution): void;
}

/** Looks at the missions from time to time, between its start and its stop. */
export interface Clock {
  start(): void;
  stop(): void;
}

/** Finds the web servers that the panes' programs have started. */
export interface RunningServicesPort {
  list(): readonly { status: string; missionId: string | null; kind: string; url: string }[];
  handlePaneEvent?(event: PaneEvent): void;
}

/** Brings a plug-in's programs or views in line with its record. */
export interface PluginReconciler {
  reconcilePlugin(pluginId: string): unknown;
}

export interface SkillFolders {
  /** Fails for an id that leads out of the store. */
  pathOf(skillId: string): string;
}

/** The tool servers of the services that a project is connected to, and what the maestro's prompt tells of them. */
export interface IntegrationMcpPort {
  resolveFigmaMcp(sources: FigmaSource[]): IntegrationMcp<FigmaPromptEntry>;
  resolveSupabaseMcp(connections: SupabaseConnection[]): IntegrationMcp<SupabasePromptEntry>;
  resolveVercelMcp(connections: VercelConnection[]): IntegrationMcp<VercelPromptEntry>;
}
export interface IntegrationMcp<Entry> {
  servers: Record<string, McpServerSpec>;
  prompt: Entry[];
}
