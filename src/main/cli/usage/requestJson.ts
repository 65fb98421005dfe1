import { say } from './texts.ts';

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
    return failure('network', say('unreachable', { service, error: detailOf(error as Error) }));
  }
  const { status } = response;
  if (status === 401 || status === 403) {
    return failure('auth', say('rejected', { service, status }));
  }
  if (status === 429) {
    return failure('rate_limited', say('rateLimited', { service }), response.headers.get('retry-after'));
  }
  if (!response.ok) return failure('http', say('answered', { service, status }));
  try {
    return { ok: true, payload: JSON.parse(text) };
  } catch {
    return failure('parse', say('notJson', { service }));
  }
};

/** Only the cause tells what went wrong. A refused header is quoted in its error, and may be the login itself. */
const detailOf = (error: Error): string => {
  const cause = error.cause as NodeJS.ErrnoException | undefined;
  return cause?.message || cause?.code || (error.name === 'TimeoutError' ? error.message : say('notSent'));
};
