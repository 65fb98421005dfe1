/** The context engine as a whole. The state and the tools, which lie below it, each declare the few calls they make. */
import type {
  Briefing,
  BriefingRequest,
  PlanCheckResult,
  PlanCheckTask,
} from '@halvek/shared/domain/contextEngine/briefing';
import type { ContextQuery, ContextSearchResult } from '@halvek/shared/domain/contextEngine/search';
import type { ContextEngineSettings } from '@halvek/shared/domain/contextEngine/settings';
import type { ContextDigest, ContextEngineStatus } from '@halvek/shared/domain/contextEngine/status';
import type { ContextEngineQuality } from '@halvek/shared/ipc/records';
import type { ContextEngineForTools } from '../mcp/tools/contextPorts.ts';
import type { ContextLiveContext } from '../state/contextFeed/live.ts';
import type { ContextEnginePort, ContextHooks } from '../state/contextFeed/ports.ts';
import type { ContextStore } from './store/contract.ts';

export interface IngestHooks extends ContextHooks {
  /** Settles when all that was told is written. */
  flush: () => Promise<void>;
}

export interface BriefingCompiler {
  compile(request: BriefingRequest, live: ContextLiveContext, extras?: { images?: string | undefined }): Briefing;
}

export interface DecisionSupport {
  planCheck(
    plan: { workspaceId: string; missionId?: string; tasks: PlanCheckTask[] },
    live: ContextLiveContext,
  ): PlanCheckResult;
  digest(live: ContextLiveContext, settings: ContextEngineSettings): ContextDigest;
}

export type RecycleSupport = ContextEnginePort['recycle'] & ContextEngineForTools['recycle'];

export interface ContextEngine extends ContextEnginePort, ContextEngineForTools {
  readonly hooks: IngestHooks;
  readonly compiler: BriefingCompiler;
  readonly decisions: DecisionSupport;
  readonly recycle: RecycleSupport;
  readonly store: ContextStore;
  status(): ContextEngineStatus;
  /** What a person types, letter by letter, says nothing about how agents are served: it isn't counted. */
  search(query: ContextQuery, options?: { isByPerson?: boolean }): Promise<ContextSearchResult>;
  retrievalQuality?(scope: { workspaceId?: string | null }): ContextEngineQuality;
  /** Forgets all that it has learned. */
  reset(): void;
  /** Writes what waits first. */
  close(): Promise<void>;
}

export type FactAssertion = Parameters<ContextEngine['assertFact']>[0];
