/**
 * What the tools ask of other services. Each may be absent: its tools then say so, or do without. A function is asked at
 * each use, as the service behind it may come later.
 */
import type {
  Briefing,
  BriefingRequest,
  PlanCheckResult,
  PlanCheckTask,
} from '@halvek/shared/domain/contextEngine/briefing';
import type {
  ContextBlock,
  ContextEpisode,
  ContextEpisodeOutcome,
  ContextFact,
  ContextProvenance,
} from '@halvek/shared/domain/contextEngine/knowledge';
import type { ContextFileNotes, ContextQuery, ContextSearchResult } from '@halvek/shared/domain/contextEngine/search';
import type { ContextEngineSettings } from '@halvek/shared/domain/contextEngine/settings';
import type { ContextDigest } from '@halvek/shared/domain/contextEngine/status';
import type { PaneDecisions, Recorder, ReportJudge } from '../../decisions/contract.ts';
import type { AdmissionRequest, AdmissionVerdict } from '../../machineMemory/admission.ts';
import type { ContextLiveContext } from '../../state/contextFeed/live.ts';
import type { BrowserPanes, BrowserPilot } from '../tools/browserPorts.ts';
import type { DesktopControl } from '../tools/desktop.ts';
import type { BotImageHost, ImageGenerator } from '../tools/images.ts';
import type { SkillInstalls, SkillReader } from '../tools/skillPorts.ts';

export interface ToolServices {
  /** The one of the start: whether its tools exist does not change while the app runs. */
  contextEngine?: ContextEngine | null;
  memoryGovernor?: () => MemoryGovernor | null;
  decisions?: () => PaneDecisions | null;
  decisionLog?: Recorder;
  reportJudge?: () => ReportJudge | null;
  browserPanes?: () => BrowserPanes | null;
  /** null without a decision service. */
  browserPilot?: () => BrowserPilot | null;
  desktop?: () => DesktopControl | null;
  images?: () => ImageGenerator | null;
  botImages?: () => BotImageHost | null;
  evolution?: () => AgentEvolution | null;
  /** What a briefing says about making images; undefined when the task needs none. It never fails. */
  imagesSection?: (task: { title: string; description: string }) => Promise<string | undefined>;
  runningServices?: () => RunningServices | null;
  halvek?: () => AppCommands | null;
  skills?: SkillReader;
  skillInstaller?: SkillInstalls;
}

type MaybePromise<T> = T | Promise<T>;

export interface ContextEngine {
  readonly enabled: boolean;
  readonly settings: ContextEngineSettings;
  status(): { degraded: boolean; error?: string | null | undefined };
  search(query: ContextQuery): Promise<ContextSearchResult>;
  fileNotes(
    query: { workspaceId: string; missionId: string | null; paths: string[] },
    live: ContextLiveContext | null,
  ): Promise<ContextFileNotes[]>;
  /** The fact replaces an older one of its kind and subject, or the one named. */
  assertFact(
    fact: Pick<
      ContextFact,
      | 'workspaceId'
      | 'missionId'
      | 'kind'
      | 'subject'
      | 'statement'
      | 'tags'
      | 'confidence'
      | 'source'
      | 'sourceRef'
      | 'paneId'
    > & { files: string[]; supersedes?: string | undefined },
  ): Promise<{ fact: ContextFact; superseded: string | null }>;
  appendBlock(change: BlockChange & { text: string }): BlockResult<'BLOCK_FULL' | 'READ_ONLY' | 'NO_BLOCK'>;
  replaceBlock(
    change: BlockChange & { oldText: string; newText: string },
  ): BlockResult<'BLOCK_FULL' | 'READ_ONLY' | 'NO_BLOCK' | 'NO_MATCH' | 'AMBIGUOUS'>;
  compiler: {
    compile(
      request: BriefingRequest,
      live: ContextLiveContext,
      extras?: { images?: string | undefined },
    ): MaybePromise<Briefing>;
  };
  decisions: {
    digest(live: ContextLiveContext, settings: ContextEngineSettings): Omit<ContextDigest, 'recycle'>;
    planCheck(
      plan: { workspaceId: string; missionId: string; tasks: PlanCheckTask[] },
      live: ContextLiveContext,
    ): MaybePromise<PlanCheckResult>;
  };
  recycle: {
    /** null while the maestro's context is within its limit. Counts the calls beyond it, and refuses at last. */
    check(
      live: ContextLiveContext,
      settings: ContextEngineSettings,
    ): NonNullable<ContextDigest['recycle']> | { refuse: string } | null;
  };
  store: {
    getFact(factId: string): ContextFact | null;
    getBlock(workspaceId: string, missionId: string | null, label: ContextBlock['label']): ContextBlock | null;
    /** The latest first. */
    listEpisodes(query: {
      workspaceId: string;
      missionId?: string | undefined;
      cardId?: string | undefined;
      paths?: string[] | undefined;
      outcome?: ContextEpisodeOutcome | undefined;
      limit: number;
    }): ContextEpisode[];
    saveBriefing(briefing: Briefing): void;
    latestBriefingForPane?(paneId: string): Briefing | null;
    /** Characters that searches have given the pane. */
    pilotCharsUsed(paneId: string): number;
    addPilotChars(paneId: string, chars: number): number;
    /** Keeps what an automated browser step has done. Not every store can. */
    logAutomateStep?(entry: object, workspaceId: string, missionId: string | null): void;
  };
}
type BlockChange = {
  workspaceId: string;
  missionId: string | null;
  label: ContextBlock['label'];
  source: ContextProvenance;
};
type BlockResult<Code extends string> = { block: ContextBlock } | { error: Code };

export interface HostMemory {
  totalBytes: number;
  availableBytes: number;
  source: string;
  sampledAt: number;
}
export interface MemoryGovernor {
  admit(request: AdmissionRequest): Promise<AdmissionVerdict>;
  host(): Promise<HostMemory>;
  snapshot(): Promise<{
    host: HostMemory;
    panes: readonly { paneId: string; rssBytes: number }[];
  }>;
}
export interface AgentEvolution {
  /** What the pane's agent has learned, to go before its first prompt. */
  overlayForPane(paneId: string): MaybePromise<{ text: string | null; commit(): unknown } | null>;
}

export interface RunningServices {
  /** Replaces those that the mission has declared. Fails for an address that is not one of the web. */
  setDeclared(
    missionId: string,
    services: { label: string; url: string; kind?: 'web' | 'api' | 'docs' | 'unknown' | undefined }[],
  ): unknown;
}

export interface AppCommands {
  /** Has the UI carry them out, and waits for its answer. */
  executeCommands(commands: unknown[]): Promise<object>;
}
