import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Listener, Wire } from './wire.ts';

export const evolution = ({ call, on }: Wire) => ({
  overview: () => call('evolution:overview'),
  settingsGet: () => call('evolution:settingsGet'),
  agent: (input: Arg<'evolution:agent'>) => call('evolution:agent', input),
  version: (input: Arg<'evolution:version'>) => call('evolution:version', input),
  compare: (input: Arg<'evolution:compare'>) => call('evolution:compare', input),
  evolutionDetail: (input: Arg<'evolution:evolutionDetail'>) => call('evolution:evolutionDetail', input),
  timeline: (input: Arg<'evolution:timeline'>) => call('evolution:timeline', input),
  executions: (input: Arg<'evolution:executions'>) => call('evolution:executions', input),
  settingsSet: (input: Arg<'evolution:settingsSet'>) => call('evolution:settingsSet', input),
  requestAnalysis: (input: Arg<'evolution:requestAnalysis'>) => call('evolution:requestAnalysis', input),
  approve: (input: Arg<'evolution:approve'>) => call('evolution:approve', input),
  reject: (input: Arg<'evolution:reject'>) => call('evolution:reject', input),
  promote: (input: Arg<'evolution:promote'>) => call('evolution:promote', input),
  rollback: (input: Arg<'evolution:rollback'>) => call('evolution:rollback', input),
  feedback: (input: Arg<'evolution:feedback'>) => call('evolution:feedback', input),
  onChanged: (listener: Listener<'evolution:changed'>) => on('evolution:changed', listener),
});
