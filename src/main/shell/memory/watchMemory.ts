import type { Pane } from '@halvek/shared/domain/pane';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import type { Refs } from '../refs.ts';
import { memoryLimits } from '../wiring/memoryLimits.ts';
import { createMemoryGovernor, type MemoryGovernor, type MemoryGovernorOptions } from './governor.ts';
import { MemoryPressureMonitor } from './pressureMonitor.ts';

interface MemoryWatch {
  refs: Refs;
  broadcast: Broadcast;
  panes: MemoryGovernorOptions['pidSource'];
  env: NodeJS.ProcessEnv;
}

/** Makes the governor and, unless it is switched off, the monitor that teaches it and reports to the maestros. */
export const watchMemory = ({ refs, broadcast, panes, env }: MemoryWatch): MemoryGovernor => {
  const limits = memoryLimits(env);
  const governor = createMemoryGovernor({ pidSource: panes, ...limits });
  refs.state?.attachMemoryGovernor(governor);
  if (env.EVU_MEMORY_PRESSURE_MONITOR === '0') return governor;

  const livePanes = (): readonly Readonly<Pane>[] => refs.state?.get().panes ?? [];
  const monitor = new MemoryPressureMonitor({
    governor,
    ...limits,
    panes: livePanes,
    paneSilentMs: (paneId) => refs.state?.panes.paneSilentMs(paneId) ?? null,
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
      if (pane) refs.state?.inbox.inboxPush({ missionId, paneId: pane.id, status: 'progress', summary });
    },
  });
  refs.memoryPressureMonitor = monitor;
  monitor.start();
  return governor;
};
