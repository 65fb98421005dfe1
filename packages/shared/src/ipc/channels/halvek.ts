import { z } from 'zod';
import { channel } from '../channel.ts';
import {
  HalvekAnswerInput,
  HalvekAnswerResult,
  HalvekAskInput,
  HalvekAskResult,
  HalvekCommandResult,
  HalvekInterpretInput,
  HalvekInterpretResult,
  HalvekRealtimeAudioInput,
  HalvekRealtimeStartInput,
  HalvekRealtimeStartResult,
} from '../halvek.ts';

const Done = z.object({ ok: z.literal(true) });

export const halvekChannels = {
  'halvek:interpret': channel(HalvekInterpretInput, HalvekInterpretResult),
  'halvek:ask': channel(HalvekAskInput, HalvekAskResult),
  'halvek:answer': channel(HalvekAnswerInput, HalvekAnswerResult),
  'halvek:commandResult': channel(HalvekCommandResult, Done),
  'halvek:agentStop': channel(z.void(), Done),
  'halvek:realtimeStart': channel(HalvekRealtimeStartInput, HalvekRealtimeStartResult),
  'halvek:realtimeContext': channel(HalvekRealtimeStartInput, Done),
  'halvek:realtimeAudio': channel(HalvekRealtimeAudioInput, Done),
  'halvek:realtimeStop': channel(z.void(), Done),
};
