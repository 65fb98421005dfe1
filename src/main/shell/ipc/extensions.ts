/** Answers for the voice assistant. */
import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../../runtime/window.ts';
import type { IpcContext } from './registry.ts';
import { refusing, type HalvekInterpreterPort, type HalvekRealtimePort, type VoicePort } from './services.ts';

type Space = 'voice' | 'halvek';
type Names = Extract<ChannelName, `${Space}:${string}`>;

export const extensionHandlers = ({ options }: IpcContext) => {
  const voice = options.voice ?? refusing<VoicePort>('voice/unavailable', 'Voice is not available in this build.');
  const interpreter =
    options.halvekInterpreter ??
    refusing<HalvekInterpreterPort>('halvek/unavailable', 'The assistant is not available in this build.');
  const noRealtime = refusing<HalvekRealtimePort>('halvek/realtime-disabled', 'Halvek live is not initialised.');

  return {
    'voice:transcribe': ({ data, mimeType, purpose }) => voice.transcribe(data, mimeType, purpose),
    'voice:synthesize': ({ text }) => voice.synthesize(text),
    'halvek:interpret': (input) => interpreter.interpret(input),
    // The assistant's failures are results: the page has a text of its own for each code.
    'halvek:ask': (input) =>
      options.halvekAgent?.()?.ask(input) ?? {
        ok: false,
        code: 'halvek/unavailable',
        message: 'Halvek agent is not initialised.',
        paneId: null,
      },
    'halvek:commandResult': (input) => {
      options.halvekAgent?.()?.commandResult(input);
      return { ok: true };
    },
    'halvek:agentStop': async () => {
      await options.halvekAgent?.()?.stop();
      return { ok: true };
    },
    'halvek:realtimeStart': (input) => (options.halvekRealtime?.() ?? noRealtime).start(input),
    'halvek:realtimeAudio': ({ data }) => {
      options.halvekRealtime?.()?.audio(data);
      return { ok: true };
    },
    'halvek:realtimeStop': async () => {
      await options.halvekRealtime?.()?.stop();
      return { ok: true };
    },
  } satisfies Handlers<Names, Window>;
};
