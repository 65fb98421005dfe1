import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Listener, Wire } from './wire.ts';

export const halvek = ({ call, on }: Wire) => ({
  interpret: (input: Arg<'halvek:interpret'>) => call('halvek:interpret', input),
  ask: (input: Arg<'halvek:ask'>) => call('halvek:ask', input),
  answer: (input: Arg<'halvek:answer'>) => call('halvek:answer', input),
  commandResult: (res: Arg<'halvek:commandResult'>) => call('halvek:commandResult', res),
  agentStop: () => call('halvek:agentStop'),
  realtimeStart: (input: Arg<'halvek:realtimeStart'>) => call('halvek:realtimeStart', input),
  realtimeContext: (input: Arg<'halvek:realtimeContext'>) => call('halvek:realtimeContext', input),
  /** `data` is base64. */
  realtimeAudio: (data: string) => call('halvek:realtimeAudio', { data }),
  realtimeStop: () => call('halvek:realtimeStop'),
  onCommand: (listener: Listener<'halvek:command'>) => on('halvek:command', listener),
  onQuestion: (listener: Listener<'halvek:question'>) => on('halvek:question', listener),
  onAgentState: (listener: Listener<'halvek:agentState'>) => on('halvek:agentState', listener),
  onRealtimeEvent: (listener: Listener<'halvek:realtimeEvent'>) => on('halvek:realtimeEvent', listener),
});
