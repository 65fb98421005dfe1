/** Asks xAI for the credits of the account that the Grok CLI is logged in with. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { SubscriptionWindow } from '@halvek/shared/domain/subscriptionUsage';
import { numberOf, objectOf } from '../../common/jsonFields.ts';
import { vendorUrl } from '../../common/endpoints.ts';
import { filledText, readJson } from '../logins.ts';
import { commandExists } from '../../common/program.ts';
import {
  available,
  clampPercent,
  MONTH_MINUTES,
  toEpochMs,
  unavailable,
  type UsageReader,
  WEEK_MINUTES,
} from './reading.ts';
import { requestJson } from './requestJson.ts';
import { say } from './texts.ts';

/** A period of up to eight days counts as a week. */
const LONGEST_WEEK_MINUTES = 11_520;

export const readGrokSubscriptionUsage: UsageReader = async (now) => {
  const { GROK_AUTH_PATH, GROK_HOME } = process.env;
  const folder = filledText(GROK_HOME) ?? join(homedir(), '.grok');
  const login = parseGrokAuthFile(await readJson(filledText(GROK_AUTH_PATH) ?? join(folder, 'auth.json')));
  if (login === 'none') {
    return (await commandExists('grok'))
      ? unavailable('grok', now, 'not_logged_in', say('noLogin', { name: 'Grok', command: 'grok login' }))
      : unavailable('grok', now, 'not_installed', say('notFound', { name: 'Grok', command: 'grok' }));
  }
  if (login === 'api-key-only') return unavailable('grok', now, 'unsupported', say('grokOnlyKey'));

  const { key, userId, email: account } = login;
  const headers = {
    Authorization: `Bearer ${key}`,
    'X-XAI-Token-Auth': 'xai-grok-cli',
    ...(userId && { 'x-userid': userId }),
  };
  const answer = await requestJson(vendorUrl('grokBilling'), { headers }, 'Grok');
  const failed = (status: 'not_logged_in' | 'error', reason: string) =>
    unavailable('grok', now, status, reason, { account, plan: null });
  if (!answer.ok && answer.kind === 'auth') {
    return failed('not_logged_in', `${answer.reason} ${say('grokRefresh')}`);
  }
  if (!answer.ok) return failed('error', answer.reason);
  const window = parseGrokBilling(answer.payload);
  if (!window) return failed('error', say('grokUnknownShape'));
  const plan = filledText(objectOf(answer.payload)['subscriptionTier']);
  return available('grok', now, 'grok-api', { account, plan }, [window]);
};

interface GrokSession {
  key: string;
  userId: string | null;
  email: string | null;
}

/** The file holds one login for each scope; the session that lasts longest is the current one. */
export const parseGrokAuthFile = (file: unknown): GrokSession | 'api-key-only' | 'none' => {
  let session: (GrokSession & { expiresAt: number }) | undefined;
  let hasApiKey = false;
  for (const [scope, value] of Object.entries(objectOf(file))) {
    const login = objectOf(value);
    const key = filledText(login['key']);
    if (!key) continue;
    if (scope.includes('api_key') || login['auth_mode'] === 'api_key') {
      hasApiKey = true;
      continue;
    }
    const expiresAt = toEpochMs(login['expires_at']) ?? 0;
    if (session && expiresAt <= session.expiresAt) continue;
    session = { key, userId: filledText(login['user_id']), email: filledText(login['email']), expiresAt };
  }
  return session ?? (hasApiKey ? 'api-key-only' : 'none');
};

export const parseGrokBilling = (payload: unknown): SubscriptionWindow | null => {
  const config = objectOf(objectOf(payload)['config']);
  const percent = numberOf(config['creditUsagePercent']);
  const period = objectOf(config['currentPeriod']);
  const [start, end] = [toEpochMs(period['start']), toEpochMs(period['end'])];
  const span = start !== null && end !== null && end > start ? (end - start) / 60_000 : null;
  const kind = periodKind(filledText(period['type'])?.toUpperCase() ?? '', span);
  if (percent === undefined || !kind) return null;
  const usualMinutes = kind === 'weekly' ? WEEK_MINUTES : MONTH_MINUTES;
  return {
    kind,
    utilization: clampPercent(percent),
    resetsAt: end,
    windowMinutes: Math.round(span ?? 0) || usualMinutes,
    label: null,
  };
};

const periodKind = (type: string, span: number | null): 'weekly' | 'monthly' | null => {
  if (type.includes('WEEKLY')) return 'weekly';
  if (type.includes('MONTHLY')) return 'monthly';
  if (span === null) return null;
  return span <= LONGEST_WEEK_MINUTES ? 'weekly' : 'monthly';
};
