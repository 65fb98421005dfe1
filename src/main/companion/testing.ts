/** The real bridge over a state for tests, and a client for it. */
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { onTestFinished, vi } from 'vitest';
import { chattingState } from '../missionChat/testing.ts';
import type { AppStateOptions } from '../state/index.ts';
import { type BridgeExtension, type StackOptions, startBridgeStack } from './stack.ts';

export const TOKEN = 'full-token';

interface Asking {
  token?: string;
  body?: unknown;
  signal?: AbortSignal;
  headers?: Record<string, string>;
}

interface Options extends Partial<StackOptions>, Pick<AppStateOptions, 'folders'> {
  /** Makes an extension that needs the test's own state. */
  extend?: (around: Pick<StackOptions, 'state' | 'listen'> & { broadcast: Broadcast }) => BridgeExtension;
}

export const testBridge = async (fields: Partial<AppSnapshot> = {}, { folders, extend, ...options }: Options = {}) => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const made = chattingState(fields, folders);
  const { state, chat, broadcast, listen } = made;
  const extension = extend?.({ state, broadcast, listen });
  const streams = { capturePane: async () => null, countScreens: async () => 0 };
  const { bridge, stop } = await startBridgeStack(
    { state, chat, listen, version: '1.2.3', origins: undefined, usualPort: 4820, streams, extension, ...options },
    { port: 0, token: TOKEN },
  );
  onTestFinished(() => stop().then(() => bridge.stop()));

  /** `route` is such as "GET /api/health". */
  const request = (route: string, { token = TOKEN, body, headers, signal }: Asking = {}) => {
    const [method, path] = route.split(' ') as [string, string];
    return fetch(`http://127.0.0.1:${bridge.port}${path}`, {
      method,
      signal: signal ?? null,
      headers: { ...(token && { authorization: `Bearer ${token}` }), ...headers },
      ...(body !== undefined && { body: typeof body === 'string' ? body : JSON.stringify(body) }),
    });
  };
  const ask = async (route: string, asking?: Asking) => {
    const response = await request(route, asking);
    return { status: response.status, ...((await response.json()) as { code?: string; message?: string; data: any }) };
  };

  /** Opens the event stream; `heard` grows from then on. */
  const hear = async (token = TOKEN) => {
    const heard: { event: string; data: any }[] = [];
    const { body } = await request('GET /api/events', { token });
    const read = async () => {
      let rest = '';
      for await (const text of body!.pipeThrough(new TextDecoderStream())) {
        const blocks = (rest + text).split('\n\n');
        rest = blocks.pop()!;
        for (const block of blocks) {
          const [, event, data] = /^event: (.*)\ndata: (.*)$/.exec(block) ?? [];
          if (event) heard.push({ event, data: JSON.parse(data!) });
        }
      }
    };
    const ended = read().catch(() => {});
    const next = async (name: string) =>
      (await vi.waitUntil(() => heard.find(({ event }) => event === name), 10_000)).data;
    return { heard, ended, next };
  };
  return { ...made, bridge, request, ask, hear };
};
