import type { ChannelsOf, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Lazy } from '../common/lazy.ts';
import type { HalvekAgentService } from './agent/service.ts';
import type { CommandExchange } from './agent/commands.ts';
import { createTranscriptReader, type Interpret } from './interpret/transcript.ts';
import type { HalvekRealtimeService } from './live/service.ts';

interface AssistantServices {
  interpret: Interpret;
  agent: Lazy<HalvekAgentService>;
  live: Lazy<HalvekRealtimeService>;
  commands: CommandExchange;
}

const DONE = { ok: true } as const;

export const assistantHandlers = ({
  interpret,
  agent,
  live,
  commands,
}: AssistantServices): Handlers<ChannelsOf<'halvek'>> => ({
  'halvek:interpret': createTranscriptReader(interpret, commands),
  'halvek:ask': async (question) => (await agent()).ask(question),
  'halvek:answer': ({ isYes }) => commands.answer(isYes),
  'halvek:commandResult': (result) => {
    commands.commandResult(result);
    return DONE;
  },
  'halvek:agentStop': async () => {
    (await agent.ifAsked())?.stop();
    return DONE;
  },
  'halvek:realtimeStart': async (input) => (await live()).start(input),
  'halvek:realtimeContext': ({ context }) => {
    live.ifMade()?.see(context);
    return DONE;
  },
  'halvek:realtimeAudio': ({ data }) => {
    live.ifMade()?.audio(data);
    return DONE;
  },
  'halvek:realtimeStop': async () => {
    (await live.ifAsked())?.stop();
    return DONE;
  },
});
