import type { Settings } from '@halvek/shared/ipc/settings';
import { vendorUrl } from '../common/endpoints.ts';

/** Empty when there is none. */
export const resolveOpenAiKey = ({ openaiApiKey }: Pick<Settings, 'openaiApiKey'>): string =>
  openaiApiKey.trim() || (process.env.OPENAI_API_KEY ?? '').trim();

export const postToOpenAi = (
  address: 'openAiSpeech' | 'openAiChat',
  key: string,
  body: object,
  timeoutMs: number,
): Promise<Response> =>
  fetch(vendorUrl(address), {
    method: 'POST',
    headers: { Authorization: `Bearer ${key}`, 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(timeoutMs),
  });
