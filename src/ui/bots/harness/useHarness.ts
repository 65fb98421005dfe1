import type { BotHarness } from '@halvek/shared/domain/bot/harness';
import { type Query, useQuery } from '../../kit/index.ts';
import { useScheduleRevision } from '../useScheduleRevision.ts';

export const useHarness = (scheduleId: string): Query<BotHarness> =>
  useQuery(scheduleId, () => evu.bots.harness(scheduleId), useScheduleRevision('harness.updated', scheduleId));
