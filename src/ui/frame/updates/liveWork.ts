import { BUSY_MISSION, type Mission } from '@halvek/shared/domain/mission';
import type { Pane } from '@halvek/shared/domain/pane';
import { useShallow } from 'zustand/react/shallow';
import { useApp } from '../../store/app.ts';

/** What a restart would interrupt, in all workspaces. */
export interface LiveWork {
  panes: number;
  missions: number;
}

export const countLiveWork = (panes: readonly Pane[], missions: readonly Mission[]): LiveWork => ({
  panes: panes.filter(
    ({ engine, status }) => engine !== 'browser' && engine !== 'maestro' && status !== 'done' && status !== 'error',
  ).length,
  missions: missions.filter(({ status }) => BUSY_MISSION.includes(status)).length,
});

export const useLiveWork = (): LiveWork => useApp(useShallow((state) => countLiveWork(state.panes, state.missions)));
