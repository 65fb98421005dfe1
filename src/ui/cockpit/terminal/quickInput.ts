import type { Pane } from '@halvek/shared/domain/pane';

/** The statuses in which a message interrupts the agent. */
export const BUSY: readonly Pane['status'][] = ['thinking', 'tool_use', 'starting'];

/** Whether there is something to stop. The maestro and the assistant are stopped elsewhere. */
export const canInterrupt = ({ status, engine }: Pick<Pane, 'status' | 'engine'>): boolean =>
  BUSY.includes(status) && engine !== 'maestro' && engine !== 'halvek';

/** Nothing that is typed there is heard any more. */
export const hasEnded = ({ status, engine }: Pick<Pane, 'status' | 'engine'>): boolean =>
  engine === 'real' && (status === 'done' || status === 'error');

export const placeholderKey = (pane: Pick<Pane, 'status' | 'engine' | 'adapter'>) => {
  if (pane.engine === 'browser') return 'pane.urlPlaceholder';
  if (pane.engine === 'maestro') return 'pane.maestroPlaceholder';
  if (pane.engine === 'halvek') return 'pane.halvekPlaceholder';
  if (hasEnded(pane)) return 'pane.ended';
  if (pane.adapter === 'shell') return canInterrupt(pane) ? 'pane.programPlaceholder' : 'pane.shellPlaceholder';
  return canInterrupt(pane) ? 'pane.steerPlaceholder' : 'pane.placeholder';
};
