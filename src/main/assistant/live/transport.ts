import { WebSocket } from 'ws';
import { vendorUrl } from '../../common/endpoints.ts';
import { type JsonObject, objectOf } from '../../common/jsonFields.ts';
import { say } from './texts.ts';

const CONNECT_TIMEOUT_MS = 15_000;
/**
 * After a sleep or in another network, a connection is dead without a word. The system would notice after a quarter of an
 * hour, and what was said until then could still arrive, and be carried out, much later.
 */
const PING_MS = 10_000;

/** Drops the event unless the connection is open. */
export type Send = (event: JsonObject) => void;

export interface Connection {
  model: string;
  apiKey: string;
  /** Closes the connection, also while it is being made. Nothing is heard of it afterwards. */
  signal: AbortSignal;
  onEvent: (event: JsonObject) => void;
  /** The service has closed the connection. */
  onClose: (reason: string) => void;
}

/** Resolves once it is open, or fails with a sentence for the person. */
export type RealtimeTransportFactory = (connection: Connection) => Promise<Send>;

const eventOf = (frame: string): JsonObject => {
  try {
    return objectOf(JSON.parse(frame));
  } catch {
    return {};
  }
};

export const connectOpenAiRealtime: RealtimeTransportFactory = ({ model, apiKey, signal, onEvent, onClose }) =>
  new Promise((resolve, reject) => {
    const address = `${vendorUrl('openAiRealtime').replace(/^http/, 'ws')}?model=${encodeURIComponent(model)}`;
    const socket = new WebSocket(address, { headers: { Authorization: `Bearer ${apiKey}` } });
    const fail = (message: string) => {
      clearTimeout(timer);
      reject(new Error(message));
      socket.terminate();
    };
    const timer = setTimeout(() => fail(say('timedOut', { ms: CONNECT_TIMEOUT_MS })), CONNECT_TIMEOUT_MS);
    signal.addEventListener('abort', () => fail(say('stopped')));
    socket.on('error', () => fail(say('unreachable')));
    socket.on('unexpected-response', (_, { statusCode, statusMessage }) =>
      fail(say(statusCode === 401 ? 'wrongKey' : 'refused', { reason: `${statusCode} ${statusMessage}`.trim() })),
    );
    let isAlive = true;
    socket.on('pong', () => (isAlive = true));
    socket.on('message', (frame: Buffer, isBinary) => {
      isAlive = true;
      if (!isBinary && !signal.aborted) onEvent(eventOf(frame.toString()));
    });
    socket.on('open', () => {
      clearTimeout(timer);
      const pings = setInterval(() => {
        if (!isAlive) return socket.terminate();
        isAlive = false;
        socket.ping();
      }, PING_MS).unref();
      socket.on('close', (code, reason) => {
        clearInterval(pings);
        if (!signal.aborted) onClose(reason.length > 0 ? `${code} ${reason.toString()}` : `code ${code}`);
      });
      resolve((event) => {
        if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(event));
      });
    });
  });
