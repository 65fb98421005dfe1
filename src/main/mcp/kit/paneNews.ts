import type { AppState } from '../../state/index.ts';

/** Which panes have come to rest since a maestro last heard of them. Those that it knows of must not wake it again. */
export const paneNews = ({ panes }: Pick<AppState, 'panes'>) => {
  const told = new Map<string, string>();
  const looksOf = (paneId: string) => `${panes.findPane(paneId)?.status} ${panes.paneStatusChanges(paneId)}`;
  /** For several panes that rest together: told as one. */
  const keyOf = (paneIds: readonly string[]) => [...paneIds].sort().join(' ');
  const looks = (paneIds: readonly string[]) => paneIds.map(looksOf).sort().join();
  return {
    isNews: (...paneIds: string[]) => told.get(keyOf(paneIds)) !== looks(paneIds),
    tell: (...paneIds: string[]) => void told.set(keyOf(paneIds), looks(paneIds)),
  };
};
