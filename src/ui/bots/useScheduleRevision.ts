import { useCallback } from 'react';
import { type Subscribe, useRevision } from '../kit/index.ts';

/** Rises with each push of this type about the schedule. */
export const useScheduleRevision = (type: 'harness.updated' | 'journey.updated', scheduleId: string): number =>
  useRevision(
    useCallback<Subscribe>(
      (changed) => evu.bots.onEvent((event) => event.type === type && event.scheduleId === scheduleId && changed()),
      [type, scheduleId],
    ),
  );
