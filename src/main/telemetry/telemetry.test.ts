import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CrashClient } from './client.ts';
import { normalizeSentryDsn, PLACEHOLDER_DSN, resolveSentryDsn } from './dsn.ts';
import { TelemetryGate, type TelemetryGateOptions } from './gate.ts';
import { scrubSentryEvent } from './scrub.ts';

test.each([
  [' https://key@a.io//team//42/ ', 'https://key@a.io/team/42'],
  ['http://key@a.io:8080/my-app_1', 'http://key@a.io:8080/my-app_1'],
  [PLACEHOLDER_DSN, PLACEHOLDER_DSN],
  ['https://key:pw@a.io/42', null],
  ['https://a.io/42', null],
  ['https://key@a.io/42?x=1', null],
  ['https://key@a.io/4.2', null],
  ['https://key@a.io/', null],
  ['ftp://key@a.io/42', null],
  ['', null],
])('the address %j is %j', (given, normalized) => {
  expect(normalizeSentryDsn(given)).toBe(normalized);
  const ofBuild = { dsn: 'https://b@b.io/1', source: 'build' };
  expect(resolveSentryDsn(given, 'https://b@b.io/1')).toEqual(
    normalized ? { dsn: normalized, source: 'env' } : ofBuild,
  );
});

const gateWith = (options: Partial<TelemetryGateOptions> = {}) => {
  const log: string[] = [];
  const client = { capture: vi.fn<CrashClient['capture']>(), close: async () => {} };
  const gate = new TelemetryGate({
    dsn: 'https://key@a.io/1',
    release: 'halvek-evu@1.2.3',
    environment: 'production',
    log: (line) => void log.push(line.slice('[telemetry] '.length)),
    env: {},
    loadClient: async () => ({ startCrashClient: () => client }),
    ...options,
  });
  return { gate, log, client };
};

test('reports go out while the person agrees, and never otherwise', async () => {
  const { gate, log, client } = gateWith();
  const crash = { name: 'Error', message: 'lost' };
  gate.report(crash);
  await gate.apply('denied');
  void gate.apply('granted');
  await gate.apply('granted');
  gate.report(crash);
  void gate.apply('unset');
  void gate.apply('granted');
  await gate.apply('denied');
  gate.report(crash);
  expect(gate.active).toBe(false);
  expect(client.capture).toHaveBeenCalledTimes(1);
  const [on, off] = ['Sentry ON (production, halvek-evu@1.2.3).', 'Sentry OFF (consent withdrawn) — client closed.'];
  expect(log).toEqual([on, off, on, off]);
});

test.each([
  [{ env: { EVU_TELEMETRY_DISABLED: '1' } }, 'consent granted, but EVU_TELEMETRY_DISABLED=1', false],
  [{ dsn: PLACEHOLDER_DSN }, 'NO DSN BAKED INTO THIS BUILD', false],
  [{ loadClient: () => Promise.reject(new Error('gone')) }, 'ERROR REPORTING IS OFF EVEN THOUGH', true],
])('with %j it stays off and says why', async (options, line, isFailure) => {
  const { gate, log } = gateWith(options);
  await gate.apply('granted');
  expect(log).toEqual([expect.stringContaining(line)]);
  expect([gate.active, gate.lastFailure !== null]).toEqual([false, isFailure]);
  await gate.apply('denied');
  expect(gate.lastFailure).toBeNull();
});

test('an event leaves without the person and their secrets', () => {
  const frames = [{ function: 'save', vars: { path: 'x' } }];
  const event = {
    user: { id: 1 },
    server_name: 'my-laptop',
    request: { url: 'https://a.io/x?token=1', headers: { a: 1 }, cookies: 'a', data: 'a', env: {} },
    breadcrumbs: [{ category: 'console', message: 'typed' }, { category: 'http' }],
    exception: { values: [{ type: 'Error', value: 'password = "hunter2", then', stacktrace: { frames } }, null] },
    extra: { 'pwd=a': 1, 'pwd=b': 2, note: 'my-license-4711 figd_abcdefgh12 short', reply: '{"pwd":"hunter2"}' },
    contexts: { sent: 'Authorization: Basic bWU6cHc= to a.io', env: 'GROQ_API_KEY=gsk_1 A=1' },
    tags: { by: 'ana.lima+x@mail.example.com in vite@8.1.2', run: 'relay --token 1f0c --pane p1, ["--token","1f0c"]' },
  };
  expect(scrubSentryEvent(event, ['my-license-4711', 'short'])).toEqual({
    request: { url: 'https://a.io/x' },
    breadcrumbs: [{ category: 'http' }],
    exception: {
      values: [
        { type: 'Error', value: 'password = [redacted], then', stacktrace: { frames: [{ function: 'save' }] } },
        null,
      ],
    },
    extra: {
      'pwd=[redacted]': 1,
      'pwd=[redacted] #2': 2,
      note: '[redacted] [redacted] short',
      reply: '{"pwd":[redacted]}',
    },
    contexts: { sent: 'Authorization: [redacted] to a.io', env: 'GROQ_API_KEY=[redacted] A=1' },
    tags: {
      by: '[redacted] in vite@8.1.2',
      run: 'relay --token [redacted] --pane p1, ["--token","[redacted]"]',
    },
  });
});

test('an error reaches the service, which tells where it happened but not on whose machine', async () => {
  const received: { url?: string; auth: unknown; lines: any[] }[] = [];
  const receive = async (request: IncomingMessage) => {
    const lines = (await text(request)).trim().split('\n');
    const auth = request.headers['x-sentry-auth'];
    received.push({ url: request.url!, auth, lines: lines.map((line) => JSON.parse(line)) });
  };
  const server = createServer((request, response) => void receive(request).then(() => response.end('{}')));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const { gate } = gateWith({
    dsn: `http://key@127.0.0.1:${port}/team/42`,
    loadClient: () => import('./client.ts'),
  });

  await gate.apply('granted');
  const error = new TypeError('cannot read /home/me/shop/a.ts');
  process.emit('uncaughtExceptionMonitor', error, 'uncaughtException');
  process.emit('uncaughtExceptionMonitor', error, 'uncaughtException'); // the same again is no news
  process.emit('uncaughtExceptionMonitor', Object.create(null), 'uncaughtException'); // has no text
  const stack = 'Error: x\n    at draw (isolated-app://abc/assets/index.js:12:34)\n    at /home/me/x.js:1:2';
  gate.report({ name: 'Error', message: 'x', stack });
  await gate.apply('denied'); // waits for what is on its way
  process.emit('uncaughtExceptionMonitor', new Error('too late'), 'uncaughtException');

  expect(received).toHaveLength(2);
  const [own, ofPage] = received.toSorted((a, b) => (b.lines[2].tags.process < a.lines[2].tags.process ? 1 : -1));
  expect(own).toMatchObject({ url: '/team/api/42/envelope/', auth: expect.stringContaining('sentry_key=key') });
  const [header, item, event] = own!.lines;
  expect([header.event_id, item.type]).toEqual([event.event_id, 'event']);
  expect(event).toMatchObject({ release: 'halvek-evu@1.2.3', environment: 'production' });
  const [thrown] = event.exception.values;
  expect(thrown).toMatchObject({ type: 'TypeError', value: 'cannot read [path]' });
  expect(thrown.stacktrace.frames.map((frame: { filename: string }) => frame.filename)).toContain(
    'app:///src/main/telemetry/telemetry.test.ts',
  );
  expect(ofPage!.lines[2].exception.values[0].stacktrace.frames).toEqual([
    { function: '?', filename: '[path]', lineno: 1, colno: 2, in_app: false },
    { function: 'draw', filename: 'app:///ui/assets/index.js', lineno: 12, colno: 34, in_app: true },
  ]);
});
