import { BOT_JOURNEY_MAX_ENTITIES } from '@halvek/shared/domain/bot/journey';
import { useCallback } from 'react';
import { useLiveLoad, useSchedulePush } from '../useLiveLoad.ts';

export const NO_FILTERS = { query: '', dueOnly: false };
export type JourneyFilters = typeof NO_FILTERS;

/** The journey, its cards and the open one, each kept up to date. */
export const useJourney = (scheduleId: string, filters: JourneyFilters, openId: string | null) => {
  const pushes = useSchedulePush('journey.updated', scheduleId);
  const { dueOnly } = filters;
  const query = filters.query.trim();
  const loadView = useCallback(() => evu.bots.journey(scheduleId), [scheduleId]);
  const loadList = useCallback(
    () =>
      evu.bots.journeyEntities({
        scheduleId,
        limit: BOT_JOURNEY_MAX_ENTITIES, // always the whole board
        ...(dueOnly && { dueOnly }),
        ...(query && { query }),
      }),
    [scheduleId, dueOnly, query],
  );
  const loadCard = useCallback(
    async () => (openId === null ? null : evu.bots.journeyEntity(scheduleId, openId).catch(() => null)),
    [scheduleId, openId],
  );
  return {
    view: useLiveLoad(loadView, pushes),
    list: useLiveLoad(loadList, pushes),
    card: useLiveLoad(loadCard, pushes),
  };
};
