import { z } from 'zod';
import { channel } from '../channel.ts';
import { VoiceSynthesizeInput, VoiceTranscribeInput } from '../records.ts';

export const voiceChannels = {
  'voice:status': channel(z.void(), z.object({ hasBackend: z.boolean() })),
  'voice:transcribe': channel(VoiceTranscribeInput, z.object({ text: z.string() })),
  'voice:synthesize': channel(VoiceSynthesizeInput, z.object({ data: z.string(), mimeType: z.string() })), // base64
  'voice:renewSound': channel(z.void(), z.object({ ok: z.literal(true) })),
};
