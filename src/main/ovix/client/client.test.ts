/** The client against a real server. Its own long waits are on a fake clock. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { type ClientOptions, WebSocket } from 'ws';
import {
  choice,
  type DecisionServiceOptions,
  noul,
  type Reply,
  startDecisionService,
  type TicketReply,
} from '../../../../test/peers/decisionService/server.ts';
import { type OvixAsk, ovixChoice, ovixNoul } from '../port.ts';
import { OvixClient, type OvixClientDeps } from './client.ts';

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  vi.spyOn(Math, 'random').mockReturnValue(0.5); // no spread
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

/** Waits by the real clock: Vitest's own waits move the fake one. */
const until = async (look: () => unknown) => {
  const end = performance.now() + 30_000;
  while (!look()) {
    if (performance.now() > end) throw new Error(`Waited in vain for ${String(look)}`);
    await turn();
  }
};
const untilNextTimer = () => {
  const before = Date.now();
  vi.advanceTimersToNextTimer();
  return Date.now() - before;
};

const DEVICE = 'device-0815';
const ANSWERS = { which: choice('left'), safe: noul(0.8) };
const anAsk = (state: OvixAsk['state'] = 'a page', more: Partial<OvixAsk> = {}): OvixAsk => ({
  questions: { which: { type: 'choice', criteria: { left: 'go left', right: null } }, safe: { type: 'noul' } },
  gates: { which: { guard: 'safe' } },
  state,
  ...more,
});

const setUp = async (deps: Partial<OvixClientDeps> = {}, options?: DecisionServiceOptions) => {
  const service = await startDecisionService(options);
  service.reply = { answers: ANSWERS };
  const log: string[] = [];
  const client = new OvixClient({
    credentials: () => ({ baseUrl: ` ${service.url}// `, key: service.key, deviceId: DEVICE }),
    allowInsecureOrigin: () => true,
    log: (line) => log.push(line),
    startupJitterMs: 0,
    ...deps,
  });
  onTestFinished(async () => {
    await client.stop();
    await service.stop();
  });
  const ready = () => until(() => client.isReady());
  const connect = () => (client.start(), ready());
  const reason = async (ask = anAsk()) => (await client.askDetailed(ask)).fallback;
  return { service, client, log, ready, connect, reason };
};

describe('asks', () => {
  test('nothing private leaves, and labels come back as they were given', async () => {
    const { service, client, log, connect } = await setUp();
    await connect();
    const [first, second] = ['open /home/ana/a.txt', 'open /home/ana/b.txt'];
    service.reply = { answers: { ...ANSWERS, which: choice('open [path] #2') } };
    const { decision, timing } = await client.askDetailed({
      ...anAsk({ text: `${service.key} ${DEVICE} https://ana:pw@a.io/x?y=1`, token: 5 }),
      questions: { which: { type: 'choice', criteria: { [first]: null, [second]: null } }, safe: { type: 'noul' } },
      label: 'not sent',
      deadlineMs: 9000,
    });
    expect(ovixChoice(decision, 'which')).toBe(second);
    expect(service.frames).toEqual([
      {
        t: 'decide',
        id: 'd1',
        questions: {
          which: { type: 'choice', criteria: { 'open [path]': null, 'open [path] #2': null } },
          safe: { type: 'noul' },
        },
        state: { text: '[redacted] [redacted] https://a.io/x', token: '[redacted]' },
        deadlineMs: 5000,
      },
    ]);
    expect(Object.keys(timing!)).toHaveLength(8);
    expect(log).toEqual(['[ovix] connected (models ovix-latest, maxInFlight 8)']);
  });

  test('"__proto__" is a name like any other', async () => {
    const { service, client, connect } = await setUp();
    await connect();
    service.reply = { answers: { ['__proto__']: noul(0.9) } };
    const questions = { ['__proto__']: { type: 'noul' }, other: { type: 'noul' } } as const;
    expect(ovixNoul(await client.ask({ questions, state: 's' }), '__proto__')).toBe(0.9);
  });

  test('what cannot be sent falls back at once', async () => {
    const { service, client, log, ready, reason } = await setUp();
    expect(await reason()).toBe('disabled');
    expect(await reason(null as never)).toBe('invalid_ask');
    client.start();
    expect(await reason()).toBe('not_connected');
    await ready();
    expect(await reason(anAsk('s', { signal: AbortSignal.abort() }))).toBe('canceled');
    expect(await reason(anAsk('s', { deadlineMs: 99 }))).toBe('invalid_ask');
    const huge = { safe: { type: 'noul', instructions: 'é'.repeat(33_000) } } as const;
    expect(await reason({ questions: huge, state: 's' })).toBe('invalid_ask');
    expect(log.slice(-2)).toEqual([
      '[ovix] ask refused locally: bad_deadline (99 is under 100 ms or not an integer)',
      '[ovix] ask refused locally: frame over 65536 bytes',
    ]);
    expect(await reason()).toBeNull();
    expect(service.asks).toHaveLength(1);
  });

  test.each<[Reply, object]>([
    [{ error: 'RATE_LIMITED' }, { reason: 'error_frame', code: 'RATE_LIMITED' }],
    [{ error: 'two\nlines' }, { reason: 'error_frame', code: 'UNKNOWN' }],
    [{ answers: { safe: noul(1.5) } }, { reason: 'malformed_answer' }],
    [{ close: 1001 }, { reason: 'disconnected' }],
    [{ raw: 'x'.repeat(5_000_000) }, { reason: 'disconnected' }],
  ])('a bad reply (%#) fails its ask', async (reply, fallback) => {
    const onFallback = vi.fn<() => void>(() => {
      throw new Error('only watching');
    });
    const { service, client, connect } = await setUp({ onFallback });
    await connect();
    service.reply = reply;
    expect(await client.ask(anAsk('s', { label: 'step' }))).toBeNull();
    expect(onFallback.mock.calls).toEqual([[{ ...fallback, label: 'step' }]]);
  });

  test('silence ends 150 ms after the deadline, with one cancel; a late answer changes nothing', async () => {
    const { service, client, connect, reason } = await setUp();
    await connect();
    service.reply = { answers: ANSWERS, delayMs: 1000 };
    const asked = reason();
    await service.until(() => service.asks.length);
    expect(untilNextTimer()).toBe(950);
    expect(await asked).toBe('timeout');
    vi.advanceTimersByTime(50);
    await until(() => client.stats().lateAnswers);
    service.reply = { answers: ANSWERS };
    expect(await client.ask(anAsk())).toMatchObject({ cached: false });
    expect(service.frames.map(({ t }) => t)).toEqual(['decide', 'cancel', 'decide']);
  });

  test('equal asks share a frame, each with its own bars and its own abort; one frame too many is busy', async () => {
    const { service, client, connect, reason } = await setUp();
    service.ready = { maxInFlight: 2 };
    service.reply = { answers: ANSWERS, delayMs: 100 };
    await connect();
    const abort = new AbortController();
    const leaving = ['a', 'b', 'b'].map((state) => reason(anAsk(state, { signal: abort.signal })));
    const staying = [0.7, 0.9].map((minGuard) => client.ask(anAsk('a', { gateConfig: { minGuard } })));
    expect(await reason(anAsk('c'))).toBe('busy');
    abort.abort();
    expect(await Promise.all(leaving)).toEqual(['canceled', 'canceled', 'canceled']);
    await service.until(() => service.frames.length === 3);
    vi.advanceTimersByTime(100);
    expect((await Promise.all(staying)).map((decision) => ovixChoice(decision, 'which'))).toEqual(['left', null]);
    expect(service.frames.slice(2)).toEqual([{ t: 'cancel', id: 'd2' }]);
    expect(client.stats()).toMatchObject({ asks: 6, decisions: 2, dedupeHits: 3, gateRejections: { low_guard: 1 } });
  });

  test('an answer serves again while it is fresh and among the last used', async () => {
    const { client, connect } = await setUp({ cache: { maxEntries: 2, ttlMs: 5000 } });
    await connect();
    const cached = async (...ask: Parameters<typeof anAsk>) => (await client.ask(anAsk(...ask)))!.cached;
    Object.assign((await client.ask(anAsk({ x: 1, y: 2 })))!.raw.which!, { choice: 'spoilt by a caller' });
    expect(await cached('b')).toBe(false);
    expect(await client.ask(anAsk({ y: 2, x: 1 }))).toMatchObject({ cached: true, accepted: ANSWERS });
    expect([await cached('c'), await cached('b'), await cached('c', { noCache: true })]).toEqual([false, false, false]);
    vi.advanceTimersByTime(5000);
    expect(await cached('c')).toBe(true);
    vi.advanceTimersByTime(1);
    expect(await cached('c')).toBe(false);
  });

  test('the service cannot fill the counters', async () => {
    const { service, client, connect } = await setUp();
    await connect();
    for (let code = 0; code < 40; code++) service.send({ t: 'error', code: `E${code}`, message: '' });
    await until(() => client.stats().errorCodes.OTHER === 8);
    expect(Object.keys(client.stats().errorCodes)).toHaveLength(33);
  });
});

describe('the connection', () => {
  test('when the service dies all asks fall back at once, and decisions return with it', async () => {
    const { service, connect, ready, reason } = await setUp();
    service.reply = 'silence';
    await connect();
    const asked = ['a', 'b', 'c'].map((state) => reason(anAsk(state)));
    await service.stop();
    expect(await Promise.all(asked)).toEqual(['disconnected', 'disconnected', 'disconnected']);
    const again = await startDecisionService({ port: service.port });
    onTestFinished(() => again.stop());
    expect(untilNextTimer()).toBe(1000);
    await ready();
    expect(await reason()).toBeNull();
  });

  test.each<[TicketReply, string, number]>([
    [{ status: 503, body: { code: 'OVIX_UNAVAILABLE' } }, 'OVIX_UNAVAILABLE', 600_000],
    [{ status: 429, body: { code: 'RATE_LIMITED', retryAfterSeconds: 90 } }, 'RATE_LIMITED', 90_000],
    [
      { status: 429, body: { code: 'OVIX_QUOTA_EXCEEDED', retryAfterSeconds: 30 * 86_400 } },
      'OVIX_QUOTA_EXCEEDED',
      2 ** 31 - 1,
    ],
    [{ status: 500, body: '<html>' }, 'HTTP_500', 1000],
    [{ status: 200, body: { ticket: 't'.repeat(200), expiresAt: 1 } }, 'BAD_TICKET', 1000],
    [{ status: 307, headers: { location: '/v1/ovix/ws-tickets' } }, 'SERVER_UNREACHABLE', 1000],
  ])('the ticket reply %j is %s, and the next try comes after %i ms', async (reply, code, waitMs) => {
    const { service, client, log, ready } = await setUp();
    service.ticketReplies = [reply];
    client.start();
    await until(() => log.length);
    expect(log).toEqual([`[ovix] connect failed: ${code}`]);
    expect(untilNextTimer()).toBe(waitMs);
    await ready();
    expect(service.requests).toHaveLength(2);
  });

  test('the waits grow until a socket has lasted; one that is replaced waits ten minutes', async () => {
    const { service, client, connect, ready } = await setUp();
    await connect();
    const waitAfter = async (lastedMs: number, code = 1001) => {
      vi.setSystemTime(Date.now() + lastedMs);
      const { disconnects } = client.stats();
      service.close(code);
      await until(() => client.stats().disconnects > disconnects && service.closes.length > disconnects);
      const waitMs = untilNextTimer();
      await ready();
      return waitMs / 1000;
    };
    const waits = [];
    for (const lasted of [0, 0, 0, 0, 0, 0, 29_000, 30_000]) waits.push(await waitAfter(lasted));
    expect(waits).toEqual([1, 2, 4, 8, 16, 30, 30, 1]);
    expect(await waitAfter(0, 4009)).toBe(600);
  });

  test('a socket without a valid ready frame is left: once for a new one at once, then with a wait', async () => {
    let opened = 0;
    const { service, client, log, ready } = await setUp({
      onTiming: ({ stage }) => (opened += +(stage === 'websocket')),
    });
    service.socketFaults = ['no ready frame'];
    service.ready = { maxInFlight: 12 };
    client.start();
    await until(() => opened);
    vi.advanceTimersByTime(5000);
    await until(() => log.includes('[ovix] malformed frame dropped'));
    service.ready = {};
    vi.advanceTimersByTime(5000);
    await service.until(() => service.closes.length === 2);
    expect(service.closes.at(-1)).toEqual({ code: 1000, reason: 'no ready frame within 5 s' });
    expect(service.requests).toHaveLength(2);
    vi.advanceTimersByTime(1000);
    await ready();
    expect(service.usedTickets).toHaveLength(3);
  });

  test('a handshake that hangs is left', async () => {
    let sockets = 0;
    // No fake clock reaches this timer.
    class Impatient extends WebSocket {
      constructor(url: string, options: ClientOptions) {
        super(url, sockets++ ? options : { ...options, handshakeTimeout: options.handshakeTimeout! / 10 });
      }
    }
    const { service, connect } = await setUp({ WebSocket: Impatient });
    service.socketFaults = ['hanging handshake'];
    await connect();
    expect(service.requests).toHaveLength(2);
  });

  test('a peer that ignores a ping is left, and one that answers is kept', async () => {
    const { service, client, log, connect, ready, reason } = await setUp();
    service.socketFaults = ['deaf'];
    await connect();
    vi.advanceTimersByTime(34_999);
    const asked = reason();
    vi.advanceTimersByTime(1);
    expect(await asked).toBe('disconnected');
    expect(log.at(-1)).toBe('[ovix] no frame 10 s after a ping (half-open socket) — reconnecting');
    vi.advanceTimersByTime(1000);
    await ready();
    vi.advanceTimersByTime(25_000);
    await service.until(() => service.frames.length);
    await service.connected();
    vi.advanceTimersByTime(10_000);
    expect(client.isReady()).toBe(true);
  });

  test('a hanging ticket request ends after 10 s or with a stop, and hinders no new start', async () => {
    const { service, client, log, connect } = await setUp();
    service.ticketReplies = ['hang', 'hang'];
    client.start();
    await service.until(() => service.requests.length === 1);
    expect(untilNextTimer()).toBe(10_000);
    await until(() => log.length);
    vi.advanceTimersByTime(1000);
    await service.until(() => service.requests.length === 2);
    await client.stop();
    await connect();
    expect(log).toEqual(['[ovix] connect failed: SERVER_UNREACHABLE', expect.stringContaining('connected')]);
  });

  test.each([
    [{ credentials: () => null }, 'no_credentials', []],
    [{ allowInsecureOrigin: () => false }, 'not_connected', [expect.stringMatching(/non-TLS origin \(http:.*\d\)/)]],
  ])('with nothing to connect to (%#) no timer is left', async (deps, fallback, lines) => {
    const { client, log, reason } = await setUp({ ...deps, startupJitterMs: 5000 });
    client.start();
    expect(untilNextTimer()).toBe(2500);
    expect([await reason(), log, vi.getTimerCount()]).toEqual([fallback, lines, 0]);
  });

  test('an untrusted certificate never sees the key, whatever the environment says', async () => {
    const tls = mkdtempSync(path.join(tmpdir(), 'evu-tls-'));
    onTestFinished(() => rmSync(tls, { recursive: true }));
    vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
    vi.spyOn(process, 'emitWarning').mockImplementation(() => {});
    const { service, client, log } = await setUp({}, { tls });
    client.start();
    await until(() => log.length);
    expect([log, service.requests]).toEqual([['[ovix] connect failed: SERVER_UNREACHABLE'], []]);
  });
});
