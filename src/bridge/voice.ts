import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Wire } from './wire.ts';

export const voice = ({ call }: Wire) => ({
  status: () => call('voice:status'),
  /** `data` is base64. */
  transcribe: (data: string, mimeType: string, purpose?: Arg<'voice:transcribe'>['purpose'] | '') =>
    call('voice:transcribe', { data, mimeType, purpose: purpose || undefined }),
  synthesize: (text: string, missionId?: string) => call('voice:synthesize', { text, missionId }),
  /** For a page that finds no sound device at all, as after a restart of the sound server. */
  renewSound: () => call('voice:renewSound'),
});
