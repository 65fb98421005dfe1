import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Listener, Wire } from './wire.ts';

export const contextEngine = ({ call, on }: Wire) => ({
  status: () => call('contextEngine:status'),
  stats: (input: Arg<'contextEngine:stats'>) => call('contextEngine:stats', input),
  compare: (input: Arg<'contextEngine:compare'>) => call('contextEngine:compare', input),
  quality: (input: Arg<'contextEngine:quality'>) => call('contextEngine:quality', input),
  search: (input: Arg<'contextEngine:search'>) => call('contextEngine:search', input),
  facts: (input: Arg<'contextEngine:facts'>) => call('contextEngine:facts', input),
  factUpdate: (input: Arg<'contextEngine:factUpdate'>) => call('contextEngine:factUpdate', input),
  episodes: (input: Arg<'contextEngine:episodes'>) => call('contextEngine:episodes', input),
  briefings: (input: Arg<'contextEngine:briefings'>) => call('contextEngine:briefings', input),
  blocks: (input: Arg<'contextEngine:blocks'>) => call('contextEngine:blocks', input),
  recycles: (input: Arg<'contextEngine:recycles'>) => call('contextEngine:recycles', input),
  events: (input: Arg<'contextEngine:events'>) => call('contextEngine:events', input),
  prune: (input: Arg<'contextEngine:prune'>) => call('contextEngine:prune', input),
  reset: () => call('contextEngine:reset'),
  onChanged: (listener: Listener<'contextEngine:changed'>) => on('contextEngine:changed', listener),
});
