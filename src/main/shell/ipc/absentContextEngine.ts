import type { ContextEngineReader } from './services.ts';

/** Answers while no context engine is attached: it knows nothing, and its status says that it is degraded. */
export const absentContextEngine = (isEnabled: () => boolean): (() => ContextEngineReader) => {
  let warned = false;
  const counts = { blocks: 0, facts: 0, episodes: 0, artifacts: 0, briefings: 0, recycles: 0 };
  const engine: ContextEngineReader = {
    status: () => ({
      enabled: isEnabled(),
      degraded: true,
      error: null,
      dbPath: null,
      dbBytes: 0,
      queueDepth: 0,
      counts,
      lastIngestAt: null,
    }),
    search: () => ({ hits: [], partial: false, tookMs: 0 }),
    store: {
      stats: ({ missionId }) => ({
        missionId: missionId ?? null,
        briefings: { count: 0, avgTokens: 0, avgMeasuredContextTokens: null },
        episodes: { count: 0, doneRate: 0, reworkRate: 0, medianUsd: null, medianRequests: null },
        search: { count: 0, hitRate: 0, misses: 0 },
        recycles: { count: 0 },
      }),
      compare: () => [],
      listFacts: () => ({ facts: [], total: 0 }),
      updateFact: () => null,
      listEpisodes: () => [],
      listBriefings: () => [],
      getBlocks: () => [],
      listRecycles: () => [],
      listEvents: () => [],
      prune: () => ({ events: 0, artifactBodies: 0, facts: 0, dbBytes: 0 }),
      reset: () => {},
    },
  };
  return () => {
    if (!warned) {
      console.error('[contextEngine] no engine attached — serving a degraded/unavailable fallback, never real data');
    }
    warned = true;
    return engine;
  };
};
