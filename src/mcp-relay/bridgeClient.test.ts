import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BridgeClient } from './bridgeClient.ts';

const folder = mkdtempSync(join(tmpdir(), 'relay-'));
const path = join(folder, 'app');
let connections: Socket[] = [];
let stopListening: () => Promise<void>;
const gaveUp = vi.fn<() => void>();

/** An app that answers each line with the frame that it got; calls of "hang" stay open. */
const listen = async () => {
  const server = createServer((socket) => {
    connections.push(socket);
    socket.setEncoding('utf8').on('data', (text: string) => {
      const frame = JSON.parse(text);
      if (frame.params?.name !== 'hang') socket.write(`${JSON.stringify({ id: frame.id, ok: true, result: frame })}\n`);
    });
  }).listen(path);
  await once(server, 'listening');
  stopListening = async () => {
    server.close();
    for (const socket of connections) socket.destroy();
    connections = [];
    await once(server, 'close');
  };
};

/** Lets sockets do their work while the clock stands. */
const settle = async (isDone: () => boolean) => {
  while (!isDone()) await new Promise((resolve) => void setImmediate(resolve));
};

let client: BridgeClient;
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  await listen();
  client = new BridgeClient({ socket: path, identity: { token: 't', missionId: 'm' }, onGiveUp: gaveUp });
  await client.connect();
});
afterEach(async () => {
  client.close();
  await stopListening().catch(() => {});
  vi.useRealTimers();
  rmSync(path, { force: true });
});

test('a call that is cut fails, later ones wait for the connection', async () => {
  expect(await client.call('listTools')).toEqual({ id: 1, method: 'listTools', token: 't', missionId: 'm' });
  const cut = client.call('callTool', { name: 'hang' });
  await stopListening();
  await expect(cut).rejects.toThrow('[BRIDGE_RECONNECTING] The connection to the Evu app dropped while');
  expect(client.isConnected).toBe(false);

  const later = client.call('callTool', { name: 'x' });
  await listen();
  vi.advanceTimersByTime(200);
  expect(await later).toMatchObject({ params: { name: 'x' } });
});

test('without the app calls fail after 30 s, and the relay gives up after 120 s', async () => {
  await stopListening();
  await settle(() => !client.isConnected);
  const failure = client.call('listTools').catch((error: Error) => error.message);
  const pass = async (seconds: number) => {
    for (; seconds > 0; seconds--) {
      vi.advanceTimersByTime(1000);
      await new Promise((resolve) => void setImmediate(resolve));
    }
  };
  await pass(118);
  expect(await failure).toContain('[BRIDGE_RECONNECTING] The Evu app is not reachable right now');
  expect(gaveUp).not.toHaveBeenCalled();
  await pass(12);
  await settle(() => gaveUp.mock.calls.length > 0);
  await expect(client.call('listTools')).rejects.toThrow('The relay is shutting down.');
});
