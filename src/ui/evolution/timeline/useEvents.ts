import type { EvolutionEvent } from '@halvek/shared/domain/evolution/candidate';
import { useEffect, useState } from 'react';
import { announce } from '../data/store.ts';
import { useAgentQuery } from '../data/agentQueries.ts';
import { eventsBeyond, mergeNewest, mergeOlder, type Page } from './events.ts';

const PAGE = 50;

/** The events of an agent that have been read so far. `fresh` are the last that came while the person looked. */
export const useEvents = (agentId: string) => {
  const { data: first, error } = useAgentQuery(`timeline:${agentId}`, () =>
    evu.evolution.timeline({ agentId, limit: PAGE }),
  );
  const [held, setHeld] = useState<{ first: Page; page: Page; fresh: EvolutionEvent[] } | null>(null);

  if (first && first !== held?.first) {
    const added = held ? eventsBeyond(held.page.events, first.events) : [];
    const fresh = added.length > 0 || !held ? added : held.fresh;
    setHeld({ first, page: held ? mergeNewest(held.page, first) : first, fresh });
  }
  const newest = held?.fresh[0];
  useEffect(() => {
    if (newest) announce(newest.message);
  }, [newest]);

  const loadOlder = async () => {
    const oldest = held?.page.events.at(-1);
    const older = await evu.evolution.timeline({ agentId, before: oldest?.at, limit: PAGE });
    setHeld((now) =>
      now && now.page.events.at(-1)?.id === oldest?.id ? { ...now, page: mergeOlder(now.page, older) } : now,
    );
  };
  return { page: held?.page, fresh: held?.fresh ?? [], error, loadOlder };
};
