import type { Pane } from '@halvek/shared/domain/pane';
import type { MemoryPressureSnapshot } from '@halvek/shared/ipc/pushes';

type MeasuredPane = Pick<MemoryPressureSnapshot['panes'][number], 'paneId' | 'rssBytes'>;

const MIB = 1_048_576;
export const mib = (bytes: number): string => `${Math.round(bytes / MIB)} MiB`;
export const rssLabel = (bytes: number): string => (Number.isFinite(bytes) && bytes > 0 ? mib(bytes) : '—');

export const heaviestFirst = (panes: readonly MeasuredPane[]): MeasuredPane[] => {
  const size = ({ rssBytes }: MeasuredPane) => (Number.isFinite(rssBytes) ? rssBytes : -Infinity);
  return panes.toSorted((a, b) => (size(a) === size(b) ? 0 : size(b) - size(a)));
};

export const labelFor = (paneId: string, panes: readonly Pick<Pane, 'id' | 'label'>[]): string =>
  panes.find(({ id }) => id === paneId)?.label ?? paneId.slice(0, 8);
