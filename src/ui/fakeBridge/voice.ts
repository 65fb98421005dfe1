import type { HalvekRealtimeEvent } from '@halvek/shared/ipc/halvek';
import { refuse, type Replies } from './fakeBridge.ts';

const LIVE_TURN: HalvekRealtimeEvent[] = [
  { type: 'state', state: 'listening' },
  { type: 'userTranscript', text: 'How is the checkout going?' },
  { type: 'state', state: 'speaking' },
  { type: 'assistantTranscript', text: 'Two of its five cards are done, and one waits for you.', final: true },
];

/** An assistant without sound. Its live conversation plays one turn. */
export const voiceReplies = (push: (event: HalvekRealtimeEvent) => void): Replies => ({
  'voice:status': { hasBackend: false }, // or the sample would hold the microphone for the wake word
  'voice:transcribe': () => refuse('voice/unavailable', 'The sample has no voice service.'),
  'voice:synthesize': () => refuse('voice/no-api-key', 'The sample has no voice.'),
  'voice:renewSound': { ok: true },
  'halvek:interpret': { commands: [{ type: 'help' }], say: '', source: 'rules', confidence: 0.7 },
  'halvek:ask': { ok: false, code: 'halvek/unavailable', message: 'The sample has no agent.', paneId: null },
  'halvek:answer': { ok: true, say: 'Done' },
  'halvek:commandResult': { ok: true },
  'halvek:agentStop': { ok: true },
  'halvek:realtimeStart': () => {
    LIVE_TURN.forEach(push);
    return { ok: true, model: 'gpt-realtime-2.1' };
  },
  'halvek:realtimeContext': { ok: true },
  'halvek:realtimeAudio': { ok: true },
  'halvek:realtimeStop': { ok: true },
});
