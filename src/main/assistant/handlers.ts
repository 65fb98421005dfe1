import type { ChannelsOf, Handlers } from '@halvek/shared/ipc/channels/index';
import type { HalvekInterpretInput, HalvekInterpretResult } from '@halvek/shared/ipc/halvek';
import type { Lazy } from '../common/lazy.ts';
import type { HalvekAgentService } from './agent/service.ts';
import type { CommandExchange } from './agent/commands.ts';
import { needsWord } from './agent/consent.ts';
import type { HalvekRealtimeService } from './live/service.ts';

interface AssistantServices {
  interpret: (input: HalvekInterpretInput) => Promise<HalvekInterpretResult>;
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
  async 'halvek:interpret'(input) {
    const outcome = await commands.hear(input.transcript);
    if (outcome !== null) return { commands: [], say: '', source: 'rules', confidence: 1, lastWord: outcome };
    const found = await interpret(input);
    const waiting = found.commands.filter((command) => needsWord(command, 'person'));
    if (waiting.length === 0) return found;
    const atOnce = found.commands.filter((command) => !waiting.includes(command));
    return { ...found, commands: atOnce, say: '', lastWord: commands.propose(waiting) };
  },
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
  'halvek:realtimeAudio': ({ data }) => {
    live.ifMade()?.audio(data);
    return DONE;
  },
  'halvek:realtimeStop': async () => {
    (await live.ifAsked())?.stop();
    return DONE;
  },
});
