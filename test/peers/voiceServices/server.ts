/**
 * Stands in for the voice backend and for OpenAI's speech, chat and realtime addresses. A test fills `replies` for a
 * path, and plays the live model's part with `emit`. What has no reply left is refused, except speech.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { WebSocketServer } from 'ws';
import { ACCESS_KEY } from '../accessKey.ts';

export const OPENAI_KEY = 'sk-of-the-test';

export interface Reply {
  status?: number;
  body: unknown;
}

const isAllowed = ({ url, headers }: IncomingMessage) =>
  url!.startsWith('/v1/voice/')
    ? headers['x-evu-access-key'] === ACCESS_KEY && 'x-evu-device-id' in headers && !headers.authorization
    : headers.authorization === `Bearer ${OPENAI_KEY}` && !headers['x-evu-access-key'];

const bodyOf = async (request: IncomingMessage) => {
  const type = request.headers['content-type'] ?? '';
  const body = new Response(await buffer(request), { headers: { 'content-type': type } });
  return type === 'application/json' ? body.json() : Object.fromEntries(await body.formData());
};

const mp3Of = (text: string) =>
  execFileSync('lame', ['--quiet', '-', '-'], { input: execFileSync('espeak-ng', ['--stdout', text]) });

export const startVoiceServices = async () => {
  const requests: { path: string; body: any }[] = [];
  const replies: Record<string, Reply[]> = {};
  const live = { events: [] as any[], handshake: 'accept' as 'accept' | 'hang' };

  const answer = async (request: IncomingMessage): Promise<Reply> => {
    if (request.method !== 'POST' || !isAllowed(request)) return { status: 401, body: {} };
    const path = request.url!;
    const body: any = await bodyOf(request);
    requests.push({ path, body });
    const reply = replies[body.mode === 'wake' ? 'wake' : path]?.shift();
    return reply ?? (path === '/v1/audio/speech' ? { body: mp3Of(body.input) } : { status: 503, body: {} });
  };
  const listener: RequestListener = (request, response) => {
    void answer(request)
      .catch((): Reply => ({ status: 400, body: {} }))
      .then(({ status = 200, body }) =>
        response.writeHead(status).end(Buffer.isBuffer(body) ? body : JSON.stringify(body)),
      );
  };
  const server = createServer(listener);
  const sockets = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request, socket, head) => {
    socket.on('error', () => {});
    if (!isAllowed(request) || !request.url!.startsWith('/v1/realtime?model='))
      socket.end('HTTP/1.1 401 Unauthorized\r\n\r\n');
    else if (live.handshake === 'hang') socket.resume().on('end', () => socket.destroy());
    else {
      sockets.handleUpgrade(request, socket, head, (client) => {
        client.on('message', (frame: Buffer) => live.events.push(JSON.parse(frame.toString())));
      });
    }
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const url = `http://127.0.0.1:${port}`;

  const hangUp = () => sockets.clients.forEach((client) => client.terminate());
  return {
    url,
    /** For a server that has the voice backend under its own address. */
    listener,
    env: { EVU_SERVICE_URL: url, EVU_ACCESS_KEY: ACCESS_KEY, EVU_VENDOR_API: url },
    /** By path; those for the wake listener under "wake". */
    replies,
    bodies: (path: string) => requests.filter((request) => request.path === path).map(({ body }) => body),
    live,
    emit: (type: string, fields: object = {}) =>
      sockets.clients.forEach((client) => client.send(JSON.stringify({ type, ...fields }))),
    connections: () => sockets.clients.size,
    hangUp,
    /** As when the network has gone: nothing arrives, and nobody is told. */
    vanish: () => sockets.clients.forEach((client) => client.pause()),
    stop() {
      hangUp();
      server.close().closeAllConnections();
    },
    restart: () => void server.listen(port, '127.0.0.1'),
  };
};
