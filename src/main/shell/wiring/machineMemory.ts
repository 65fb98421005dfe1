import type { Pane } from '@halvek/shared/domain/pane';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { memoryLimits } from '../../machineMemory/limits.ts';
import { createMemoryGovernor, type MemoryGovernorOptions } from '../../machineMemory/governor.ts';
import { MemoryPressureMonitor } from '../../machineMemory/pressureMonitor.ts';
import type { AppState } from '../../state/index.ts';

interface MemoryWatch {
  state: AppState;
  broadcast: Broadcast;
  panes: MemoryGovernorOptions['pidSource'];
  env: NodeJS.ProcessEnv;
}

/** Makes the governor and, unless it is switched off, the monitor that teaches it and reports to the maestros. */
export const wireMachineMemory = ({ state, broadcast, panes, env }: MemoryWatch) => {
  const limits = memoryLimits(env);
  const governor = createMemoryGovernor({ pidSource: panes, ...limits });
  state.attachMemoryGovernor(governor);
  if (env.EVU_MEMORY_PRESSURE_MONITOR === '0') return { governor, monitor: null };

  const livePanes = (): readonly Readonly<Pane>[] => state.get().panes;
  const monitor = new MemoryPressureMonitor({
    governor,
    ...limits,
    panes: livePanes,
    paneSilentMs: (paneId) => state.panes.paneSilentMs(paneId),
    publishSnapshot(snapshot) {
      broadcast('memory:pressure', snapshot);
      for (const { paneId, rssBytes } of snapshot.panes) {
        const pane = livePanes().find(({ id }) => id === paneId);
        if (pane) governor.observe(paneId, pane.adapter, rssBytes);
      }
    },
    reportToMaestro(missionId, summary) {
      const open = livePanes().filter((pane) => pane.missionId === missionId && !pane.closedAt);
      const pane = open.find(({ engine }) => engine === 'maestro') ?? open[0];
      if (pane) state.inbox.inboxPush({ missionId, paneId: pane.id, status: 'progress', summary });
    },
  });
  monitor.start();
  return { governor, monitor };
};
