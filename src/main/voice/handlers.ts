import type { ChannelsOf, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../runtime/window.ts';
import type { VoiceCredentials } from './backend.ts';
import type { VoiceService } from './service.ts';

export const voiceHandlers = (
  voice: () => Promise<VoiceService>,
  credentials: () => VoiceCredentials | null,
  getWindow: () => Window | null,
): Handlers<ChannelsOf<'voice'>> => ({
  'voice:status': () => ({ hasBackend: credentials() !== null }),
  'voice:transcribe': async ({ data, mimeType, purpose }) => (await voice()).transcribe(data, mimeType, purpose),
  'voice:synthesize': async ({ text }) => (await voice()).synthesize(text),
  'voice:renewSound': async () => {
    await getWindow()?.renewSound();
    return { ok: true };
  },
});
