type JsonAnswer =
  | { ok: true; payload: unknown }
  | {
      ok: false;
      kind: 'network' | 'auth' | 'rate_limited' | 'http' | 'parse';
      /** For the person. */
      reason: string;
      retryAfter: string | null;
    };

interface JsonRequest {
  method?: 'GET' | 'POST';
  headers: Record<string, string>;
  body?: string;
  timeoutMs?: number;
}

const PROVIDER_HTTP_TIMEOUT_MS = 10_000;

/** Never rejects. `service` is the vendor's name in the reasons. */
export const requestJson = async (url: string, request: JsonRequest, service: string): Promise<JsonAnswer> => {
  const { headers, timeoutMs = PROVIDER_HTTP_TIMEOUT_MS, ...rest } = request;
  const failure = (
    kind: Extract<JsonAnswer, { ok: false }>['kind'],
    reason: string,
    retryAfter: string | null = null,
  ) => ({ ok: false, kind, reason, retryAfter }) as const;

  let response: Response;
  let text: string;
  try {
    response = await fetch(url, {
      ...rest,
      headers: { Accept: 'application/json', ...headers },
      signal: AbortSignal.timeout(timeoutMs),
    });
    text = await response.text();
  } catch (error) {
    return failure('network', `Could not reach the ${service} usage endpoint: ${detailOf(error as Error)}`);
  }
  const { status } = response;
  const answered = `The ${service} usage endpoint answered`;
  if (status === 401 || status === 403) {
    return failure('auth', `The ${service} login was rejected by the usage endpoint (HTTP ${status}).`);
  }
  if (status === 429) {
    return failure('rate_limited', `${answered} HTTP 429 (rate limited).`, response.headers.get('retry-after'));
  }
  if (!response.ok) return failure('http', `${answered} HTTP ${status}.`);
  try {
    return { ok: true, payload: JSON.parse(text) };
  } catch {
    return failure('parse', `${answered} with a body that is not JSON.`);
  }
};

/** Only the cause tells what went wrong. A refused header is quoted in its error, and may be the login itself. */
const detailOf = (error: Error): string => {
  const cause = error.cause as NodeJS.ErrnoException | undefined;
  return cause?.message || cause?.code || (error.name === 'TimeoutError' ? error.message : 'the request was not sent');
};
