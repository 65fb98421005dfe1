import type { BriefingCompiler } from '../contract.ts';
import type { ContextStoreRead } from '../store/contract.ts';
import { fit } from './fit.ts';
import { gather } from './gather.ts';
import { utcDate } from './sections.ts';

/** It only reads: whoever sends a briefing also stores it. */
export const createBriefingCompiler = (store: ContextStoreRead, now: () => number): BriefingCompiler => {
  let sequence = 0;
  const newId = (stem: string): string => {
    while (store.hasBriefing(`${stem}_${++sequence}`)); // of an earlier run
    return `${stem}_${sequence}`;
  };

  return {
    compile(request, live, { images } = {}) {
      const createdAt = now();
      const { bodies, sources } = gather(store, request, live);
      const fitted = fit(request, bodies, { images, date: utcDate(createdAt) });
      return {
        ...fitted,
        id: newId(`briefing_${request.missionId}_${request.cardId ?? request.paneId ?? 'x'}`),
        request,
        sources,
        createdAt,
        paneId: request.paneId ?? null,
        measuredContextTokens: null,
      };
    },
  };
};
