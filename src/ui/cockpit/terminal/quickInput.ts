import type { Pane } from '@halvek/shared/domain/pane';

/** The statuses in which a message interrupts the agent. */
export const BUSY: readonly Pane['status'][] = ['thinking', 'tool_use', 'starting'];

/** Whether there is something to stop. The maestro and the assistant are stopped elsewhere. */
export const canInterrupt = ({ status, engine }: Pick<Pane, 'status' | 'engine'>): boolean =>
  BUSY.includes(status) && engine !== 'maestro' && engine !== 'halvek';

export const placeholderKey = (pane: Pick<Pane, 'status' | 'engine'>) => {
  if (pane.engine === 'browser') return 'pane.urlPlaceholder';
  if (pane.engine === 'maestro') return 'pane.maestroPlaceholder';
  if (pane.engine === 'halvek') return 'pane.halvekPlaceholder';
  return canInterrupt(pane) ? 'pane.steerPlaceholder' : 'pane.placeholder';
};
