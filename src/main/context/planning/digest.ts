import type { DecisionSupport } from '../contract.ts';

/** Waits that a maestro over its limit is granted before it must yield. */
export const ROTATION_BUDGET = 3;
const RECYCLE_RECOMMEND_PCT = 0.8;

/** How full the contexts of a mission are. It reads no store: every wait of a maestro asks. */
export const digest: DecisionSupport['digest'] = (live, { maestroContextLimit: limit, paneNearLimitPct }) => {
  const { contextTokens } = live.maestro;
  const paneLimit = live.paneContextLimit;
  return {
    panesNearLimit: paneLimit
      ? live.livePanes
          .filter(({ byPerson }) => !byPerson)
          .map((pane) => ({
            paneId: pane.paneId,
            contextTokens: pane.contextTokens,
            pct: pane.contextTokens / paneLimit,
          }))
          .filter(({ pct }) => pct >= paneNearLimitPct)
      : [],
    maestro: {
      contextTokens,
      limit,
      pct: limit && contextTokens / limit,
      recycleRecommended: limit !== null && contextTokens > RECYCLE_RECOMMEND_PCT * limit,
    },
    recycle:
      limit !== null && contextTokens > limit
        ? { required: true, contextTokens, limit, rotationsLeft: ROTATION_BUDGET }
        : null,
  };
};
