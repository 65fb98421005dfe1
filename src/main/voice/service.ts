/** Speech to text by the voice backend, and text to speech by OpenAI. Recording and playing are the page's. */
import { MAX_VOICE_SYNTHESIZE_CHARS } from '@halvek/shared/ipc/records';
import type { Settings } from '@halvek/shared/ipc/settings';
import { z } from 'zod';
import { DomainError } from '../common/domainError.ts';
import { objectOf, textOf } from '../common/jsonFields.ts';
import { postToBackend, type VoiceCredentials } from './backend.ts';
import { postToOpenAi, resolveOpenAiKey } from './openAi.ts';
import { say } from './texts.ts';

const TRANSCRIBE_TIMEOUT_MS = 60_000;
const SYNTHESIZE_TIMEOUT_MS = 30_000;
const TTS_MODEL = 'gpt-4o-mini-tts';

/** Any other type is taken for WebM. */
const EXT_BY_MIME = new Map([
  ['audio/ogg', 'ogg'],
  ['audio/mpeg', 'mp3'],
  ['audio/mp3', 'mp3'],
  ['audio/mp4', 'mp4'],
  ['audio/x-m4a', 'm4a'],
  ['audio/m4a', 'm4a'],
  ['audio/aac', 'm4a'], // a phone's notes are AAC in an MP4 container
  ['audio/wav', 'wav'],
  ['audio/x-wav', 'wav'],
  ['audio/flac', 'flac'],
]);

export class VoiceError extends DomainError {}

/** Reads the whole reply, as it may also break off in its body. */
const receive = async (request: Promise<Response>, who: 'backend' | 'openAi') => {
  try {
    const response = await request;
    return { ok: response.ok, status: response.status, body: Buffer.from(await response.arrayBuffer()) };
  } catch (error) {
    const { name, message, cause } = error as Error;
    if (name === 'TimeoutError' || name === 'AbortError') throw new VoiceError('voice/network', say(`${who}Silent`));
    const reason = (cause instanceof Error && cause.message) || message;
    throw new VoiceError('voice/network', say(`${who}Unreachable`, { reason }));
  }
};

const jsonOrNull = (body: Buffer): unknown => {
  try {
    return JSON.parse(body.toString());
  } catch {
    return null;
  }
};

const Refusal = z.object({ statusCode: z.number(), code: z.string(), message: z.string() });

const mapVoiceBackendError = (status: number, body: Buffer): VoiceError => {
  const refusal = Refusal.safeParse(jsonOrNull(body)).data;
  const message = refusal?.message ?? (status === 401 ? say('backendKey') : say('backendRefused', { status }));
  if (refusal?.code === 'RATE_LIMITED' || status === 429) return new VoiceError('voice/rate-limited', message);
  if (refusal?.code === 'PAYLOAD_TOO_LARGE' || status === 413) return new VoiceError('voice/too-large', message);
  return new VoiceError('voice/service-error', message);
};

export class VoiceService {
  readonly #getSettings: () => Settings;
  readonly #getCredentials: () => VoiceCredentials | null;

  constructor(getSettings: () => Settings, getCredentials: () => VoiceCredentials | null) {
    this.#getSettings = getSettings;
    this.#getCredentials = getCredentials;
  }

  async transcribe(base64: string, mimeType: string, purpose: 'dictation' | 'wake' = 'dictation') {
    const { voiceEnabled, translateToEnglish } = this.#getSettings();
    if (!voiceEnabled) throw new VoiceError('voice/disabled', say('disabled'));
    const credentials = this.#getCredentials();
    if (!credentials) throw new VoiceError('voice/unavailable', say('noBackend'));

    const type = mimeType.split(';')[0]!.trim().toLowerCase() || 'audio/webm';
    const form = new FormData();
    form.set('mode', purpose === 'wake' ? 'wake' : translateToEnglish ? 'translate' : 'transcribe');
    form.set('file', new Blob([Buffer.from(base64, 'base64')], { type }), `audio.${EXT_BY_MIME.get(type) ?? 'webm'}`);
    const request = postToBackend(credentials, '/v1/voice/transcriptions', form, TRANSCRIBE_TIMEOUT_MS);
    const { ok, status, body } = await receive(request, 'backend');
    if (!ok) throw mapVoiceBackendError(status, body);
    return { text: textOf(objectOf(JSON.parse(body.toString()))['text']) ?? '' };
  }

  async synthesize(text: string) {
    const settings = this.#getSettings();
    if (!settings.maestroVoiceEnabled) throw new VoiceError('voice/tts-disabled', say('speechDisabled'));
    if (text.length > MAX_VOICE_SYNTHESIZE_CHARS) {
      const sizes = { length: text.length, limit: MAX_VOICE_SYNTHESIZE_CHARS };
      throw new VoiceError('voice/tts-too-long', say('tooLong', sizes));
    }
    const key = resolveOpenAiKey(settings);
    if (!key) throw new VoiceError('voice/no-api-key', say('noKey'));

    const order = { model: TTS_MODEL, voice: settings.maestroVoiceName, input: text, response_format: 'mp3' };
    const { ok, status, body } = await receive(
      postToOpenAi('openAiSpeech', key, order, SYNTHESIZE_TIMEOUT_MS),
      'openAi',
    );
    if (ok) return { data: body.toString('base64'), mimeType: 'audio/mpeg' };
    const detail = textOf(objectOf(objectOf(jsonOrNull(body))['error'])['message']);
    throw new VoiceError('voice/openai-error', say('openAiRefused', { status }) + (detail ? `: ${detail}` : ''));
  }
}
