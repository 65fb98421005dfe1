import type { BotHarness } from '@halvek/shared/domain/bot/harness';
import { useCallback } from 'react';
import { type LiveLoad, useLiveLoad, useSchedulePush } from '../useLiveLoad.ts';

export const useHarness = (scheduleId: string): LiveLoad<BotHarness> =>
  useLiveLoad(
    useCallback(() => evu.bots.harness(scheduleId), [scheduleId]),
    useSchedulePush('harness.updated', scheduleId),
  );
