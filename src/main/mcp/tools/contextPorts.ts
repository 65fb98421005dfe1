/** What the tools ask of the context engine. */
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
import type { ContextLiveContext } from '../../state/contextFeed/live.ts';

export interface ContextEngineForTools {
  readonly enabled: boolean;
  readonly settings: ContextEngineSettings;
  status(): { degraded: boolean; error?: string | null | undefined };
  search(query: ContextQuery): Promise<ContextSearchResult>;
  /** What the text has of the project's memory that a person has struck out as wrong. */
  struckOut(workspaceId: string, text: string): { section: string; content: string }[];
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
    > & {
      files: string[];
      /** Where the speaker works: a worktree has versions of the files that the workspace has not. */
      place?: { workspacePath: string; cwd: string } | undefined;
      supersedes?: string | undefined;
    },
  ): Promise<{ fact: ContextFact; superseded: string | null }>;
  appendBlock(change: BlockChange & { text: string }): BlockResult<'BLOCK_FULL' | 'READ_ONLY' | 'NO_BLOCK'>;
  replaceBlock(
    change: BlockChange & { oldText: string; newText: string },
  ): BlockResult<'BLOCK_FULL' | 'READ_ONLY' | 'NO_BLOCK' | 'NO_MATCH' | 'AMBIGUOUS'>;
  compiler: {
    compile(request: BriefingRequest, live: ContextLiveContext, extras?: { images?: string | undefined }): Briefing;
  };
  decisions: {
    digest(live: ContextLiveContext, settings: ContextEngineSettings): Omit<ContextDigest, 'recycle'>;
    planCheck(
      plan: { workspaceId: string; missionId: string; tasks: PlanCheckTask[] },
      live: ContextLiveContext,
    ): PlanCheckResult;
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
      endedCards?: boolean | undefined;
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
export type BlockChange = {
  workspaceId: string;
  missionId: string | null;
  label: ContextBlock['label'];
  source: ContextProvenance;
};
type BlockResult<Code extends string> = { block: ContextBlock } | { error: Code };
