import type { MemoryPressureSnapshot } from '@halvek/shared/ipc/pushes';
import { useEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';
import { heaviestFirst, labelFor, mib, rssLabel } from './memoryPressure.ts';

const MAX_PANES_SHOWN = 4;
const LEVEL_LOOK = { ok: '', tight: 'warn', critical: 'error' } as const;

/** A measurement, and the panes that were open when it came. */
interface Measured extends MemoryPressureSnapshot {
  open: ReadonlySet<string>;
}

/** The line that tells how much memory is left, and which panes take most. */
export function MemoryPressureReadout() {
  const [memory, setMemory] = useState<Measured | null>(null);
  useEffect(
    () =>
      evu.events.onMemoryPressure((snapshot) =>
        setMemory({ ...snapshot, open: new Set(useApp.getState().panes.map(({ id }) => id)) }),
      ),
    [],
  );
  // Its room is there from the start: a terminal that shrinks has its program draw everything anew.
  return memory ? <Line {...memory} /> : <div className="memory-line" />;
}

function Line({ pressure, host, panes: measured, open }: Measured) {
  const t = useText();
  // The next measurement may be half a minute away; what was closed meanwhile takes no memory.
  const panes = useApp(
    useShallow((state) =>
      measured.filter(({ paneId }) => !open.has(paneId) || state.panes.some(({ id }) => id === paneId)),
    ),
  );
  const heaviest = heaviestFirst(panes).slice(0, MAX_PANES_SHOWN);
  const labels = useApp(useShallow((state) => heaviest.map(({ paneId }) => labelFor(paneId, state.panes))));
  return (
    <div className="memory-line">
      <span>
        {t('grid.memory.title')} <span className={LEVEL_LOOK[pressure]}>{t(`grid.memory.level.${pressure}`)}</span>
      </span>
      <span>{t('grid.memory.free', { free: mib(host.availableBytes), total: mib(host.totalBytes) })}</span>
      {/* Those of a simulated mission run no program. */}
      {panes.length > 0 && (
        <span>
          {panes.length} {panes.length === 1 ? 'pane' : 'panes'}
        </span>
      )}
      {heaviest.map(({ paneId, rssBytes }, index) => (
        <span key={paneId} title={paneId}>
          {labels[index]} {rssLabel(rssBytes)}
        </span>
      ))}
      {panes.length > heaviest.length && (
        <span>{t('grid.memory.more', { others: panes.length - heaviest.length })}</span>
      )}
    </div>
  );
}
