/** Asks Anthropic for the quotas of the account that Claude Code is logged in with. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { SubscriptionWindow } from '@halvek/shared/domain/subscriptionUsage';
import { listOf, numberOf, objectOf } from '../../common/jsonFields.ts';
import { vendorUrl } from '../../common/endpoints.ts';
import { detectClaudeBilling } from './claudeBilling.ts';
import { filledText, readClaudeAccount, readJson } from '../logins.ts';
import { run } from '../../common/run.ts';
import {
  available,
  clampPercent,
  parseDate,
  SESSION_MINUTES,
  unavailable,
  type UsageReader,
  WEEK_MINUTES,
} from './reading.ts';
import { requestJson } from './requestJson.ts';
import { say } from './texts.ts';

const OAUTH_BETA = 'oauth-2025-04-20';
const HTTP_TIMEOUT_MS = 8000;
const KEYCHAIN_SERVICE = 'Claude Code-credentials';
const KEYCHAIN_TIMEOUT_MS = 3000;
const RETRY_AFTER_BASE_MS = 30_000;
const RETRY_AFTER_MAX_MS = 1_800_000;

/** The reader remembers when the endpoint wants to be asked again. */
export const createClaudeUsageReader = (home = homedir): UsageReader => {
  let backoff: { retryAtMs: number; consecutiveFailures: number } | null = null;

  return async (now) => {
    const { email: account, plan } = await readClaudeAccount(home());
    const failed = (reason: string, status: 'error' | 'not_logged_in' | 'unsupported' = 'error') =>
      unavailable('claude', now, status, reason, { account, plan });
    const rateLimited = (retryAtMs: number) => failed(say('claudeRateLimited', { time: describeClockTime(retryAtMs) }));

    const token = await readAccessToken(home());
    if (!token && (await detectClaudeBilling(home())).mode === 'api')
      return failed(say('onlyKey', { name: 'Claude Code' }), 'unsupported');
    if (!token) return failed(say('claudeNoLogin'), 'not_logged_in');
    if (backoff && now < backoff.retryAtMs) return rateLimited(backoff.retryAtMs);

    let answer = await fetchUsagePayload(token);
    if (!answer.ok && answer.kind === 'auth') {
      const renewed = await readAccessToken(home()); // the CLI may have renewed it just now
      if (renewed && renewed !== token) answer = await fetchUsagePayload(renewed);
    }
    if (answer.ok) {
      backoff = null;
      const windows = parseUsageWindows(answer.payload);
      return windows.length
        ? available('claude', now, 'oauth-api', { account, plan }, windows)
        : failed(say('claudeNoWindow'));
    }
    if (answer.kind === 'auth') return failed(say('claudeRejected'), 'not_logged_in');
    if (answer.kind !== 'rate_limited') return failed(answer.reason);
    const failures = backoff?.consecutiveFailures ?? 0;
    const delay = Math.max(parseRetryAfterMs(answer.retryAfter, now) ?? 0, nextClaudeBackoffMs(failures));
    backoff = { retryAtMs: now + delay, consecutiveFailures: failures + 1 };
    return rateLimited(backoff.retryAtMs);
  };
};

export const readClaudeSubscriptionUsage = createClaudeUsageReader();

const readAccessToken = async (home: string): Promise<string | null> => {
  const token = accessTokenFrom(await readJson(join(home, '.claude/.credentials.json')));
  if (token || process.platform !== 'darwin') return token;
  const args = ['find-generic-password', '-s', KEYCHAIN_SERVICE, '-w'];
  const { ok, stdout } = await run('security', args, { timeoutMs: KEYCHAIN_TIMEOUT_MS });
  try {
    return ok ? accessTokenFrom(JSON.parse(stdout)) : null;
  } catch {
    return null;
  }
};

const accessTokenFrom = (credentials: unknown) =>
  filledText(objectOf(objectOf(credentials)['claudeAiOauth'])['accessToken']);

const fetchUsagePayload = (token: string) =>
  requestJson(
    vendorUrl('claudeUsage'),
    {
      headers: { Authorization: `Bearer ${token}`, 'anthropic-beta': OAUTH_BETA },
      timeoutMs: HTTP_TIMEOUT_MS,
    },
    'Anthropic',
  );

/** Session, week, and the weeks of single model families. */
export const parseUsageWindows = (payload: unknown): SubscriptionWindow[] => {
  const usage = objectOf(payload);
  const limit = (kind: string) => listOf(usage['limits']).find((entry) => entry['kind'] === kind);
  return [
    windowFrom('session', usage['five_hour']) ?? windowFrom('session', limit('session')),
    windowFrom('weekly', usage['seven_day']) ?? windowFrom('weekly', limit('weekly_all')),
    windowFrom('weekly_model', usage['seven_day_opus'], 'Opus'),
    windowFrom('weekly_model', usage['seven_day_sonnet'], 'Sonnet'),
  ].filter((window) => window !== null);
};

const windowFrom = (
  kind: 'session' | 'weekly' | 'weekly_model',
  raw: unknown,
  label: string | null = null,
): SubscriptionWindow | null => {
  const { utilization, percent, resets_at: resets } = objectOf(raw);
  const used = numberOf(utilization) ?? numberOf(percent);
  if (used === undefined) return null;
  const resetsAt = numberOf(resets);
  return {
    kind,
    utilization: clampPercent(used),
    resetsAt: resetsAt === undefined ? parseDate(resets) : Math.round(resetsAt),
    windowMinutes: kind === 'session' ? SESSION_MINUTES : WEEK_MINUTES,
    label,
  };
};

/** The header holds seconds or a date. */
export const parseRetryAfterMs = (header: string | null, now: number): number | null => {
  const text = header?.trim();
  if (!text) return null;
  if (/^\d+(?:\.\d+)?$/.test(text)) return Number(text) * 1000;
  const date = parseDate(text);
  return date === null ? null : Math.max(0, date - now);
};

export const nextClaudeBackoffMs = (priorFailures: number): number =>
  Math.min(RETRY_AFTER_MAX_MS, RETRY_AFTER_BASE_MS * 2 ** priorFailures);

const describeClockTime = (epochMs: number): string => new Date(epochMs).toTimeString().slice(0, 5);
