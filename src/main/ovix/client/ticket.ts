/** The key buys a ticket that opens one socket. So the key stands in no URL, where access logs would keep it. */
import type { IncomingMessage } from 'node:http';
import { numberOf, parseObject } from '../../common/jsonFields.ts';
import type { OvixServiceCredentials } from '../port.ts';
import {
  normalizeOvixBaseUrl,
  OVIX_LIMITS,
  OVIX_TICKET_PATH,
  OvixWsTicketResponse,
  sanitizeOvixCode,
} from '../protocol.ts';

export interface TicketRefusal {
  code: string;
  retryAfterSeconds?: number | undefined;
}

/** It stands for every failure of the transport, whose own text can hold the key or the ticket. */
export const UNREACHABLE: TicketRefusal = { code: 'SERVER_UNREACHABLE' };

export const fetchTicket = async (
  credentials: OvixServiceCredentials,
  signal: AbortSignal,
): Promise<{ ticket: string } | TicketRefusal> => {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(), OVIX_LIMITS.ticketRequestTimeoutMs).unref();
  try {
    const { status, text } = await post(credentials, AbortSignal.any([signal, late.signal]));
    if (status < 300) {
      const ticket = OvixWsTicketResponse.safeParse(JSON.parse(text)).data?.ticket;
      return ticket ? { ticket } : { code: 'BAD_TICKET' };
    }
    if (status < 400) return UNREACHABLE; // following a redirect would hand the key to wherever it points
    const body = parseObject(text);
    const code = typeof body?.code === 'string' ? sanitizeOvixCode(body.code) : `HTTP_${status}`;
    return { code, retryAfterSeconds: numberOf(body?.retryAfterSeconds) };
  } catch {
    return UNREACHABLE;
  } finally {
    clearTimeout(timer);
  }
};

/** Not by `fetch`, which stops checking certificates when NODE_TLS_REJECT_UNAUTHORIZED says so. */
const post = async ({ baseUrl, key, deviceId }: OvixServiceCredentials, signal: AbortSignal) => {
  const url = new URL(normalizeOvixBaseUrl(baseUrl) + OVIX_TICKET_PATH);
  const { request } = url.protocol === 'https:' ? await import('node:https') : await import('node:http');
  const headers = { 'X-EVU-Access-Key': key, 'X-EVU-Device-Id': deviceId };
  const options = { method: 'POST', headers, signal, agent: false, rejectUnauthorized: true };
  const response = await new Promise<IncomingMessage>((resolve, reject) =>
    request(url, options, resolve).on('error', reject).end(),
  );
  let text = '';
  for await (const piece of response.setEncoding('utf8')) {
    text += piece;
    if (text.length > OVIX_LIMITS.maxInboundBytes) break;
  }
  return { status: response.statusCode!, text };
};
