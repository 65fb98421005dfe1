/** Every call that retrieves is counted: whether it found nothing, too little, or what was stale. */
import { NO_DATA } from '../briefing/fit.ts';
import type { BriefingCompiler, DecisionSupport } from '../contract.ts';
import type { ContextRetrievalCall, ContextStore } from '../store/contract.ts';

const RETRIEVAL_COLD_START_CORPUS_MIN = 50;

export const recordRetrievalQuality = (
  store: ContextStore,
  source: ContextRetrievalCall['source'],
  { workspaceId, missionId = null }: { workspaceId: string; missionId?: string | null | undefined },
  {
    empty,
    underfilled = false,
    staleDropped = 0,
    scores = [],
  }: Pick<ContextRetrievalCall, 'empty'> & Partial<ContextRetrievalCall>,
): void => {
  const { facts, episodes } = store.corpusSize(workspaceId, RETRIEVAL_COLD_START_CORPUS_MIN);
  const corpusBucket = facts + episodes < RETRIEVAL_COLD_START_CORPUS_MIN ? 'cold' : 'warm';
  const found = { empty, underfilled: underfilled && !empty, staleDropped, scores };
  store.recordRetrieval({ source, corpusBucket, workspaceId, missionId, ...found });
};

export const recordingCompiler = (store: ContextStore, compiler: BriefingCompiler): BriefingCompiler => ({
  compile(request, live, extras) {
    const briefing = compiler.compile(request, live, extras);
    recordRetrievalQuality(store, 'briefing', request, {
      empty: briefing.sources.length === 0,
      underfilled: briefing.omitted.some(({ reason }) => reason === NO_DATA),
    });
    return briefing;
  },
});

export const recordingDecisions = (store: ContextStore, decisions: DecisionSupport): DecisionSupport => ({
  ...decisions,
  planCheck(plan, live) {
    const result = decisions.planCheck(plan, live);
    for (const place of plan.tasks.keys()) {
      const samples = result.priors[place]?.sampleSize ?? 0;
      const empty = samples === 0 && !result.predictedFiles[place]?.files.length;
      recordRetrievalQuality(store, 'plan_check', plan, { empty, underfilled: samples === 1 || samples === 2 });
    }
    return result;
  },
});
