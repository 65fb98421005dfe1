/** What answers in the place of a part that the engine does not have. */
import type { BriefingCompiler, DecisionSupport, IngestHooks, RecycleSupport } from './contract.ts';
import type { ContextIngestor } from './ingest/ingestor.ts';
import { briefOf } from './planning/recycle.ts';
import { ContextDegradedError } from './store/contract.ts';

const nothing = () => {};

export const NoopHooks: IngestHooks = {
  onWorkspaceOpened: nothing,
  onProjectMemoryChanged: nothing,
  onPaneToolUse: nothing,
  onPaneClosed: nothing,
  onTaskChanged: nothing,
  onCardChanged: nothing,
  onEvidence: nothing,
  onReport: nothing,
  onMissionFinished: nothing,
  onMemorySet: nothing,
  flush: async () => {},
};

export const NoopIngestor: ContextIngestor = {
  hooks: NoopHooks,
  versions: { seenBy: async () => new Map() },
  startOver: nothing,
  stop: async () => {},
};

export const FailingCompiler: BriefingCompiler = {
  compile() {
    throw new ContextDegradedError('briefing compiler unavailable');
  },
};

export const NoopDecisionSupport: DecisionSupport = {
  planCheck: () => ({
    predictedFiles: [],
    conflicts: [],
    priors: [],
    warnings: ['context engine: decision support unavailable'],
  }),
  digest: ({ maestro: { contextTokens } }) => ({
    panesNearLimit: [],
    maestro: { contextTokens, limit: null, pct: null, recycleRecommended: false },
    recycle: null,
  }),
};

export const NoopRecycleSupport: RecycleSupport = {
  check: () => null,
  notes: () => '',
  brief: (_live, resumeText) => briefOf(resumeText),
  record: nothing,
  canRecycle: () => ({ ok: false, code: 'MISSION_PAUSED', message: 'context engine: recycle support unavailable' }),
};
