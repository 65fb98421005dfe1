import type { MemoryPressureSnapshot } from '@halvek/shared/ipc/pushes';
import { useEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useApp } from '../../store/app.ts';
import { heaviestFirst, labelFor, mib, rssLabel } from './memoryPressure.ts';

const MAX_PANES_SHOWN = 4;
const LEVEL_LOOK = { ok: '', tight: 'warn', critical: 'error' } as const;

/** The line that tells how much memory is left, and which panes take most. */
export function MemoryPressureReadout() {
  const [memory, setMemory] = useState<MemoryPressureSnapshot | null>(null);
  useEffect(() => evu.events.onMemoryPressure(setMemory), []);
  return memory && <Line {...memory} />;
}

function Line({ pressure, host, panes }: MemoryPressureSnapshot) {
  const heaviest = heaviestFirst(panes).slice(0, MAX_PANES_SHOWN);
  const labels = useApp(useShallow((state) => heaviest.map(({ paneId }) => labelFor(paneId, state.panes))));
  return (
    <div className="memory-line">
      <span>
        Memory: <span className={LEVEL_LOOK[pressure]}>{pressure}</span>
      </span>
      <span>
        {mib(host.availableBytes)} free / {mib(host.totalBytes)}
      </span>
      <span>
        {panes.length} {panes.length === 1 ? 'pane' : 'panes'}
      </span>
      {heaviest.map(({ paneId, rssBytes }, index) => (
        <span key={paneId} title={paneId}>
          {labels[index]} {rssLabel(rssBytes)}
        </span>
      ))}
      {panes.length > heaviest.length && <span>+{panes.length - heaviest.length} more</span>}
    </div>
  );
}
