import type { ServerResponse } from 'node:http';
import type { BoardAttachment } from '@halvek/shared/domain/board';
import type { PushChannel, Pushes } from '@halvek/shared/ipc/pushes';
import type { RouteCall } from './http.ts';
import { sanitizeSnapshot } from './sanitize.ts';

/** What is allowed, not what is forbidden: other pushes hold secrets, such as that of a phone's pairing. */
const FORWARDED_CHANNELS: readonly PushChannel[] = [
  'state:patch',
  'mission:update',
  'task:update',
  'pane:event',
  'user:notify',
  'figma:auth',
];
const PLUGIN_SSE_CHANNELS = ['mission:update', 'mission:message', 'task:update', 'evidence:added'];

const HEARTBEAT_MS = 15_000;
/** A write to one who has stopped reading does not fail, it waits. A healthy browser fell 14.5 MB behind in a flood. */
export const MAX_WAITING_BYTES = 32 * 1024 * 1024;

/** The name by which a client has reached the bridge. */
export type Host = string | null;

interface Client {
  response: ServerResponse;
  host: Host;
  /** The label of its scoped token. */
  plugin: string | undefined;
}

const canReceive = ({ plugin }: Client, event: string) => plugin === undefined || PLUGIN_SSE_CHANNELS.includes(event);

const eventBytes = (event: string, data: unknown) => Buffer.from(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`);

/** A card's evidence as companions see it: with the address of its bytes, without its place on the disk. */
export const servedAttachment = (
  cardId: string,
  { id, title, mimeType, at, addedBy }: BoardAttachment,
  size: number,
) => {
  const url = `/api/attachments/${encodeURIComponent(cardId)}/${encodeURIComponent(id)}`;
  return { id, title, mimeType, at, addedBy, size, url };
};

/** The server-sent events. Nothing is replayed: who comes back gets a new "hello". With no client, nothing is built. */
export class EventStream {
  readonly #clients = new Set<Client>();
  readonly #onClientsChanged: () => void;
  #heartbeat: NodeJS.Timeout | undefined;

  constructor(onClientsChanged: () => void = () => {}) {
    this.#onClientsChanged = onClientsChanged;
  }

  open({ request, response, plugin }: RouteCall, snapshot: (host: Host) => object): void {
    const client = { response, host: request.headers.host ?? null, plugin };
    const hello =
      plugin === undefined ? { snapshot: snapshot(client.host) } : { scope: 'plugin', channels: PLUGIN_SSE_CHANNELS };
    response.writeHead(200, {
      'Content-Type': 'text/event-stream; charset=utf-8',
      'Cache-Control': 'no-cache, no-transform',
      Connection: 'keep-alive',
    });
    response.write(eventBytes('hello', hello));
    response.on('close', () => this.#forget(client));
    this.#clients.add(client);
    this.#heartbeat ??= setInterval(() => {
      for (const each of this.#clients) this.#write(each, ': ping\n\n');
    }, HEARTBEAT_MS).unref();
    this.#onClientsChanged();
  }

  isHeard(event: string): boolean {
    return this.#clients.values().some((client) => canReceive(client, event));
  }

  /** Passes on one of the app's pushes, if companions may see it. */
  publish<C extends PushChannel>(channel: C, payload: Pushes[C]): void {
    if (channel === 'board:evidence') {
      const { cardId, attachment, size } = payload as Pushes['board:evidence'];
      this.send('evidence:added', { cardId, attachment: servedAttachment(cardId, attachment, size) });
    } else if (FORWARDED_CHANNELS.includes(channel) && this.isHeard(channel)) {
      this.send(channel, channel === 'state:patch' ? sanitizeSnapshot(payload as Pushes['state:patch']) : payload);
    }
  }

  send(event: string, data: unknown): void {
    let bytes: Buffer | undefined;
    for (const client of this.#clients) {
      if (canReceive(client, event)) this.#write(client, (bytes ??= eventBytes(event, data)));
    }
  }

  /** For what differs by the name under which a client knows this machine. */
  sendEach(event: string, build: (host: Host) => unknown): void {
    for (const client of this.#clients) {
      if (canReceive(client, event)) this.#write(client, eventBytes(event, build(client.host)));
    }
  }

  endStreamsOf(plugin: string): void {
    for (const client of this.#clients) if (client.plugin === plugin) this.#end(client);
  }

  close(): void {
    for (const client of this.#clients) this.#end(client);
  }

  #write(client: Client, bytes: Buffer | string): void {
    if (client.response.writableLength <= MAX_WAITING_BYTES) return void client.response.write(bytes);
    this.#forget(client);
    client.response.destroy();
  }

  #end(client: Client): void {
    this.#forget(client);
    client.response.end();
  }

  #forget(client: Client): void {
    if (!this.#clients.delete(client)) return;
    if (this.#clients.size === 0) {
      clearInterval(this.#heartbeat);
      this.#heartbeat = undefined;
    }
    this.#onClientsChanged();
  }
}
