export interface VoiceCredentials {
  baseUrl: string;
  key: string;
  deviceId: string;
}

/** A form goes as it is, anything else as JSON. The time limit covers the reply's body too. */
export const postToBackend = (
  { baseUrl, key, deviceId }: VoiceCredentials,
  path: string,
  body: FormData | object,
  timeoutMs: number,
): Promise<Response> =>
  fetch(`${baseUrl}${path}`, {
    method: 'POST',
    headers: {
      'X-EVU-Access-Key': key,
      'X-EVU-Device-Id': deviceId,
      ...(!(body instanceof FormData) && { 'Content-Type': 'application/json' }),
    },
    body: body instanceof FormData ? body : JSON.stringify(body),
    redirect: 'error', // it would take the key along
    signal: AbortSignal.timeout(timeoutMs),
  });
