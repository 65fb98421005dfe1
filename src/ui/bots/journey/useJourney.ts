import { BOT_JOURNEY_MAX_ENTITIES } from '@halvek/shared/domain/bot/journey';
import { useQuery } from '../../kit/index.ts';
import { useScheduleRevision } from '../useScheduleRevision.ts';

export const NO_FILTERS = { query: '', dueOnly: false };
export type JourneyFilters = typeof NO_FILTERS;

/** The journey, its cards and the open one, each kept up to date. */
export const useJourney = (scheduleId: string, filters: JourneyFilters, openId: string | null) => {
  const revision = useScheduleRevision('journey.updated', scheduleId);
  const { dueOnly } = filters;
  const query = filters.query.trim();
  return {
    view: useQuery(scheduleId, () => evu.bots.journey(scheduleId), revision),
    // Other filters are no other list: the cards stay until the next ones are there.
    list: useQuery(
      scheduleId,
      () =>
        evu.bots.journeyEntities({
          scheduleId,
          limit: BOT_JOURNEY_MAX_ENTITIES, // always the whole board
          ...(dueOnly && { dueOnly }),
          ...(query && { query }),
        }),
      `${revision} ${dueOnly} ${query}`,
    ),
    // One that has been deleted is no failure.
    card: useQuery(openId, () => evu.bots.journeyEntity(scheduleId, openId!).catch(() => null), revision),
  };
};
