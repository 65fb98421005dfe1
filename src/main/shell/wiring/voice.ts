import type { Window } from '../../../runtime/window.ts';
import { lazy } from '../../common/lazy.ts';
import type { AppState } from '../../state/index.ts';
import { voiceHandlers } from '../../voice/handlers.ts';
import { serviceCredentialsOf } from './decisions.ts';

/** Dictation and narration, loaded with their first request. */
export const wireVoice = (state: AppState, getWindow: () => Window | null) => {
  const credentials = () => serviceCredentialsOf(state);
  const service = lazy(async () => {
    const { VoiceService } = await import('../../voice/service.ts');
    return new VoiceService(() => state.getSettings(), credentials);
  });
  return {
    handlers: voiceHandlers(service, credentials, getWindow),
    transcribe: async (data: string, mimeType: string) => (await service()).transcribe(data, mimeType),
  };
};
