/** The readers as they run in the app: real login files and requests, with stand-ins for the CLIs and the vendors. */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FAKE_EMAIL, type FakeCli, fakeLogin, installFakeClis } from '../../../../test/peers/fakeCli/install.ts';
import { startFakeServices } from '../../../../test/peers/fakeCli/services.ts';
import { createClaudeUsageReader } from './claude.ts';
import { detectClaudeBilling } from './claudeBilling.ts';
import { createCodexUsageReader } from './codex.ts';
import { readCursorSubscriptionUsage } from './cursor.ts';
import { readGeminiSubscriptionUsage } from './gemini.ts';
import { readGrokSubscriptionUsage } from './grok.ts';

const NOW = Date.parse('2026-10-05T12:00:00Z');
const CLAUDE = '/api/oauth/usage';
const GROK = '/v1/billing';
const CURSOR = '/aiserver.v1.DashboardService/GetCurrentPeriodUsage';

let home: string;
let vendors: Awaited<ReturnType<typeof startFakeServices>>;
const write = (path: string, content: unknown) => {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), typeof content === 'string' ? content : JSON.stringify(content));
};
const script = (content: object) => write('script.json', content);
const answer = (path: string, status: number, body: unknown, headers = {}) =>
  script({ services: { [path]: { status, body, headers } } });
const install = (...names: FakeCli[]) =>
  installFakeClis(join(home, 'bin'), names) && vi.stubEnv('PATH', `${join(home, 'bin')}:/bin`);

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'evu-usage-'));
  script({});
  vendors = await startFakeServices(join(home, 'script.json'));
  const env = { HOME: home, PATH: '/nowhere', EVU_VENDOR_API: vendors.url, FAKE_CLI_SCRIPT: join(home, 'script.json') };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  const others =
    'GROK_AUTH_PATH GROK_HOME CURSOR_AUTH_FILE XDG_CONFIG_HOME CODEX_HOME ANTHROPIC_API_KEY OPENAI_API_KEY';
  for (const name of others.split(' ')) vi.stubEnv(name, undefined);
});
afterEach(() => {
  vendors.close();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

test('Claude: windows in their order, from either form of the answer', async () => {
  fakeLogin(home, 'claude', 'in');
  answer(CLAUDE, 200, {
    seven_day: { utilization: 104.2, resets_at: '2026-10-08T12:00:00Z' },
    seven_day_sonnet: { utilization: 3, resets_at: 5.4 },
    limits: [{ kind: 'other' }, { kind: 'session', percent: 12 }],
  });
  const minutes = { windowMinutes: 10_080 };
  expect(await createClaudeUsageReader()(NOW)).toEqual({
    adapter: 'claude',
    account: FAKE_EMAIL,
    plan: 'claude_max',
    windows: [
      { kind: 'session', utilization: 12, resetsAt: null, windowMinutes: 300, label: null },
      { kind: 'weekly', utilization: 100, resetsAt: NOW + 3 * 86_400_000, ...minutes, label: null },
      { kind: 'weekly_model', utilization: 3, resetsAt: 5, ...minutes, label: 'Sonnet' },
    ],
    source: 'oauth-api',
    fetchedAt: NOW,
    reason: null,
    status: 'ok',
    lastAttemptAt: NOW,
    credits: null,
  });
  expect(vendors.requests).toEqual([expect.objectContaining({ authorization: 'Bearer fake-claude-token' })]);
});

test('Claude is left alone for as long as it wants, and ever longer when it does not say', async () => {
  fakeLogin(home, 'claude', 'in');
  const read = createClaudeUsageReader();
  let now = NOW;
  /** How many seconds nothing is sent after the next refusal. */
  const silence = async (retryAfter?: string) => {
    answer(CLAUDE, 429, {}, retryAfter ? { 'retry-after': retryAfter } : {});
    const refused = await read(now);
    expect(refused).toMatchObject({
      status: 'error',
      reason: expect.stringMatching(/\(HTTP 429\), retrying at \d\d:/),
    });
    const asked = vendors.requests.length;
    const start = now;
    const steps = [29, 30, 59, 60, 119, 120, 1800];
    script({}); // 404: another failure, which changes nothing
    for (const seconds of steps) {
      now = start + seconds * 1000;
      const { reason } = await read(now);
      if (vendors.requests.length > asked) return seconds;
      expect(reason).toBe(refused.reason);
    }
    return Infinity;
  };
  expect(await silence('120')).toBe(120);
  expect(await silence(new Date(0).toUTCString())).toBe(60);
  expect(await silence()).toBe(120);
  answer(CLAUDE, 200, {});
  expect((await read(now)).reason).toBe(
    'The Anthropic usage endpoint answered, but carried no session or weekly window.',
  );
  expect(await silence()).toBe(30);
});

test('Claude: a rejected login is tried again only when the CLI has renewed it', async () => {
  const read = createClaudeUsageReader();
  expect(await read(NOW)).toMatchObject({ status: 'not_logged_in', reason: expect.stringContaining('No Claude Code') });
  fakeLogin(home, 'claude', 'in');
  answer(CLAUDE, 401, {});
  expect(await read(NOW)).toMatchObject({ status: 'not_logged_in', reason: expect.stringContaining('rejected') });
  expect(vendors.requests).toHaveLength(1);
  write('.claude/.credentials.json', { claudeAiOauth: { accessToken: 'two\nlines' } });
  expect((await read(NOW)).reason).toBe('Could not reach the Anthropic usage endpoint: the request was not sent');
});

test.each<[object, object, string | undefined, object]>([
  [{ claudeAiOauth: { subscriptionType: 'max' } }, {}, undefined, { mode: 'subscription', plan: 'max' }],
  [{ claudeAiOauth: { subscriptionType: 'max' } }, {}, 'key', { mode: 'api' }],
  [{}, { apiKeyHelper: '' }, undefined, { mode: 'api' }],
  [{}, { customApiKeyResponses: { approved: ['x'] } }, undefined, { mode: 'api' }],
  [{}, { customApiKeyResponses: { approved: [] } }, '', { mode: 'unknown' }],
])('Claude is billed by %j %j %s', async (credentials, config, key, billing) => {
  write('.claude/.credentials.json', credentials);
  write('.claude.json', config);
  expect(await detectClaudeBilling(home, key === undefined ? {} : { ANTHROPIC_API_KEY: key })).toEqual(billing);
});

test('who works with a key is not told to log in', async () => {
  install('claude', 'codex');
  const byKey = { status: 'unsupported', reason: expect.stringContaining('works with an API key') };
  fakeLogin(home, 'claude', 'key');
  expect(await createClaudeUsageReader()(NOW)).toMatchObject(byKey);
  expect(await createCodexUsageReader({ serviceKey: () => 'key' })(NOW)).toMatchObject(byKey);
  fakeLogin(home, 'codex', 'key');
  expect(await createCodexUsageReader()(NOW)).toMatchObject(byKey);
  fakeLogin(home, 'codex', 'in');
  expect(await createCodexUsageReader({ serviceKey: () => 'key' })(NOW)).toMatchObject({ status: 'ok' });
});

test('Codex tells its quotas itself', async () => {
  expect((await createCodexUsageReader()(NOW)).status).toBe('not_installed');
  install('codex');
  expect(await createCodexUsageReader()(NOW)).toMatchObject({
    account: FAKE_EMAIL,
    plan: 'plus',
    source: 'codex-app-server',
    windows: [
      { kind: 'session', utilization: 12, resetsAt: 4_000_000_000_000, windowMinutes: 300 },
      { kind: 'weekly', utilization: 34 },
    ],
    credits: null,
  });
  const rateLimits = {
    primary: { usedPercent: 1, windowDurationMins: null },
    secondary: { usedPercent: 80, windowDurationMins: 601 },
    credits: { balance: '12.5', unlimited: 'true' },
  };
  fakeLogin(home, 'codex', 'in');
  script({
    codexAccount: { 'account/read': { account: { type: 'apiKey' } }, 'account/rateLimits/read': { rateLimits } },
  });
  expect(await createCodexUsageReader()(NOW)).toMatchObject({
    account: FAKE_EMAIL,
    plan: 'apiKey',
    windows: [{ kind: 'weekly', resetsAt: null }],
    credits: { balance: 12.5, unlimited: false },
  });
  script({ codexAccount: { 'account/read': { account: null } } });
  expect(await createCodexUsageReader()(NOW)).toMatchObject({ status: 'not_logged_in', account: FAKE_EMAIL });
});

test('when Codex hangs, the newest session that noted quotas tells them', async () => {
  install('codex');
  script({ codexAccount: { 'account/read': null } });
  const read = createCodexUsageReader({ timeoutMs: 700 });
  const timedOut = 'codex app-server call failed: codex app-server timed out after 700ms';
  expect(await read(NOW)).toMatchObject({
    status: 'not_logged_in',
    reason: expect.stringContaining('~/.codex/auth.json'),
  });
  fakeLogin(home, 'codex', 'in');

  const noted = (minutesAgo: number, resetsIn: number) => ({
    timestamp: new Date(NOW - minutesAgo * 60_000).toISOString(),
    type: 'event_msg',
    payload: {
      type: 'token_count',
      rate_limits: {
        primary: { used_percent: 55, window_minutes: 300, resets_at: NOW / 1000 + resetsIn },
        secondary: { used_percent: 99, window_minutes: 10_080, resets_at: NOW / 1000 - 1 },
      },
    },
  });
  const rollout = (path: string, modifiedAt: number, ...lines: object[]) => {
    write(`.codex/sessions/${path}`, `cut}\n${lines.map((line) => JSON.stringify(line)).join('\n')}\n`);
    utimesSync(join(home, '.codex/sessions', path), modifiedAt, modifiedAt);
  };
  const withoutLimits = { type: 'event_msg', payload: { type: 'token_count', rate_limits: null } };
  rollout('2026/10/05/rollout-new.jsonl', 300, withoutLimits);
  rollout('2026/10/04/rollout-old.jsonl', 200, noted(30, 7200), noted(5, 7200), withoutLimits);
  rollout('2026/10/04/deep/rollout-deep.jsonl', 400, noted(1, 60));
  expect(await read(NOW)).toMatchObject({
    account: FAKE_EMAIL,
    plan: 'plus',
    source: 'codex-rollout',
    status: 'ok',
    fetchedAt: NOW - 300_000,
    lastAttemptAt: NOW,
    windows: [{ kind: 'session', utilization: 55 }],
  });
  expect(await read(NOW + 900_000)).toMatchObject({ status: 'stale', reason: timedOut });

  rollout('2026/10/05/rollout-new.jsonl', 300, noted(5, -1)); // all over: older files know no better
  expect(await read(NOW)).toMatchObject({ status: 'error', reason: timedOut, windows: [] });
});

test('Gemini has no quota to read', async () => {
  expect((await readGeminiSubscriptionUsage(NOW)).status).toBe('not_installed');
  install('gemini');
  expect((await readGeminiSubscriptionUsage(NOW)).status).toBe('unsupported');
});

test('Grok: the login that lasts longest, and what becomes of the others', async () => {
  const status = async () => (await readGrokSubscriptionUsage(NOW)).status;
  expect(await status()).toBe('not_installed');
  install('grok');
  expect(await status()).toBe('not_logged_in');
  fakeLogin(home, 'grok', 'key');
  expect(await status()).toBe('unsupported');
  write('.grok/auth.json', {
    a: { key: 'early', expires_at: 1_700_000_000 },
    b: { key: 'late', expires_at: 1_800_000_000_000, email: FAKE_EMAIL },
    c: { expires_at: 9e12 },
  });
  answer(GROK, 403, {});
  expect(await readGrokSubscriptionUsage(NOW)).toMatchObject({
    account: FAKE_EMAIL,
    status: 'not_logged_in',
    reason:
      'The Grok login was rejected by the usage endpoint (HTTP 403). Open the Grok CLI once to refresh it, or run `grok login`.',
  });
  expect(vendors.requests[0]!.authorization).toBe('Bearer late');
  vi.stubEnv('GROK_AUTH_PATH', join(home, 'missing'));
  expect(await readGrokSubscriptionUsage(NOW)).toMatchObject({ reason: 'No Grok login found. Run `grok login`.' });
});

const day = 86_400;
test.each<[object, object[], string?]>([
  [{ type: 'MONTHLY', start: 1e9, end: 1e9 + 30 * day }, [{ kind: 'monthly', windowMinutes: 43_200 }]],
  [{ start: 1e9, end: 1e9 + 7 * day }, [{ kind: 'weekly', windowMinutes: 10_080, resetsAt: 1e12 + 7000 * day }]],
  [{ start: 1e9, end: 1e9 + 9 * day }, [{ kind: 'monthly', windowMinutes: 12_960 }]],
  [{ type: 'weekly' }, [{ kind: 'weekly', utilization: 37.5, windowMinutes: 10_080, resetsAt: null }]],
  [{}, [], 'The Grok billing endpoint answered in a shape this app does not recognise.'],
])('Grok: the period %j', async (currentPeriod, windows, reason) => {
  fakeLogin(home, 'grok', 'in');
  answer(GROK, 200, { subscriptionTier: 'super', config: { creditUsagePercent: 37.5, currentPeriod } });
  const plan = reason ? null : 'super';
  expect(await readGrokSubscriptionUsage(NOW)).toMatchObject({ plan, windows, reason: reason ?? null });
});

test.each<[object, object]>([
  [{ billingCycleStart: '1700000000000', billingCycleEnd: String(17e11 + 31_000 * day) }, { windowMinutes: 44_640 }],
  [{ billingCycleEnd: '1700000000000' }, { windowMinutes: 43_200, resetsAt: 17e11 }],
  [{}, { windowMinutes: null, resetsAt: null }],
])('Cursor: the cycle %j', async (cycle, expected) => {
  fakeLogin(home, 'cursor-agent', 'in');
  vi.stubEnv('CURSOR_AUTH_FILE', join(home, 'missing')); // the usual places come next
  answer(CURSOR, 200, { planUsage: { totalPercentUsed: 64 }, ...cycle });
  const { account, windows } = await readCursorSubscriptionUsage(NOW);
  expect([account, windows]).toEqual([FAKE_EMAIL, [expect.objectContaining({ kind: 'monthly', ...expected })]]);
  expect(vendors.requests).toMatchObject([{ method: 'POST', authorization: 'Bearer fake-cursor-token' }]);
});

test.each<[number, unknown, string]>([
  [403, {}, 'The Cursor login was rejected by the usage endpoint (HTTP 403). Run `cursor-agent login` again.'],
  [429, {}, 'The Cursor usage endpoint answered HTTP 429 (rate limited).'],
  [500, {}, 'The Cursor usage endpoint answered HTTP 500.'],
  [200, 'oops', 'The Cursor usage endpoint answered with a body that is not JSON.'],
  [200, {}, 'The Cursor usage endpoint answered in a shape this app does not recognise.'],
])('Cursor answers %i %j', async (status, body, reason) => {
  fakeLogin(home, 'cursor-agent', 'in');
  answer(CURSOR, status, body);
  expect((await readCursorSubscriptionUsage(NOW)).reason).toBe(reason);
});

test('a vendor that cannot be reached is named with the cause', async () => {
  fakeLogin(home, 'cursor-agent', 'in');
  vi.stubEnv('EVU_VENDOR_API', 'http://127.0.0.1:1');
  expect((await readCursorSubscriptionUsage(NOW)).reason).toMatch(/^Could not reach the Cursor usage endpoint: .+/);
});
