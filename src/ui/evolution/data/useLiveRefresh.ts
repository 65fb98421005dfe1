import type { EvolutionChanged } from '@halvek/shared/domain/evolution/views';
import { useEffect } from 'react';
import { bump } from './store.ts';

const WINDOW_MS = 250;

/** null stands for all of them. */
const changedAgents = ({ agentId, agentIds, kinds }: EvolutionChanged): (string | null)[] => {
  if (!agentIds) return [agentId];
  return agentIds.length === 0 || kinds?.includes('settings') ? [null] : agentIds;
};

/** Has the screen read again what the main process says has changed. */
export const useLiveRefresh = (): void =>
  useEffect(() => {
    const pending = new Set<string | null>();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const refresh = () => {
      for (const agentId of pending.has(null) ? [null] : pending) bump(agentId);
      pending.clear();
      timer = undefined;
    };
    const stop = evu.evolution.onChanged((hint) => {
      for (const agentId of changedAgents(hint)) pending.add(agentId);
      timer ??= setTimeout(refresh, WINDOW_MS);
    });
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, []);
