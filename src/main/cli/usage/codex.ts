/** Asks the Codex CLI for the quotas of its account; when it does not answer, reads what its sessions have noted. */
import { join } from 'node:path';
import type {
  ProviderSubscriptionUsage,
  SubscriptionCredits,
  SubscriptionWindow,
} from '@halvek/shared/domain/subscriptionUsage';
import { isObject, type JsonObject, numberOf, objectOf } from '../../common/jsonFields.ts';
import { codexSessionsRoot } from '../sessionFiles.ts';
import { CODEX_AUTH_CLAIM } from '../../common/endpoints.ts';
import { codexProviderName } from '../codexAccess.ts';
import { filledText, jwtPayload, readJson } from '../logins.ts';
import { commandExists } from '../../common/program.ts';
import { codexHome } from '../userHomes.ts';
import { findLatestCodexRateLimits } from './codexRollouts.ts';
import { spawnJsonRpcClient } from './jsonRpc.ts';
import { available, clampPercent, type AccountIdentity, unavailable, type UsageReader } from './reading.ts';
import { say } from './texts.ts';

const APP_SERVER_TIMEOUT_MS = 15_000;
/** What a session has noted is as good as a live answer for so long. */
const ROLLOUT_FRESHNESS_MS = 900_000;
const LONGEST_SESSION_MINUTES = 600;

interface CodexUsageOptions {
  timeoutMs?: number;
  /** The key of the settings, which takes the place of a login. */
  serviceKey?: () => string;
}

export const createCodexUsageReader =
  ({ timeoutMs = APP_SERVER_TIMEOUT_MS, serviceKey = () => '' }: CodexUsageOptions = {}): UsageReader =>
  async (now) => {
    if (!(await commandExists('codex'))) {
      return unavailable('codex', now, 'not_installed', say('notFound', { name: 'Codex', command: 'codex' }));
    }
    const login = objectOf(await readJson(join(codexHome(), 'auth.json')));
    const key = [login['OPENAI_API_KEY'], serviceKey(), process.env.OPENAI_API_KEY].find(filledText);
    if (!login['tokens'] && (key || (await codexProviderName())))
      return unavailable('codex', now, 'unsupported', say('onlyKey', { name: 'Codex' }));
    const identity = identityOf(login);
    let reason: string;
    try {
      return await queryCodexAppServer(now, identity, timeoutMs);
    } catch (error) {
      reason = say('codexFailed', { error: (error as Error).message });
    }
    const noted = await findLatestCodexRateLimits(codexSessionsRoot());
    const reading = noted && readingOf(noted.rateLimits, identity, now, noted.at, reason);
    if (reading) return reading;
    if (!identity.account) return unavailable('codex', now, 'not_logged_in', say('codexNoLogin'), identity);
    return unavailable('codex', now, 'error', reason, identity);
  };

export const readCodexSubscriptionUsage = createCodexUsageReader();

/** What the stored login says of its account. */
const identityOf = (login: JsonObject): AccountIdentity => {
  const token = objectOf(jwtPayload(objectOf(login['tokens'])['id_token']));
  return {
    account: filledText(token['email']),
    plan: filledText(objectOf(token[CODEX_AUTH_CLAIM])['chatgpt_plan_type']),
  };
};

/** Fails when the program does not answer. */
const queryCodexAppServer = async (
  now: number,
  stored: AccountIdentity,
  timeoutMs: number,
): Promise<ProviderSubscriptionUsage> => {
  const client = await spawnJsonRpcClient('codex', ['app-server'], timeoutMs);
  try {
    await client.request('initialize', { clientInfo: { name: 'evu-desktop', version: '1' } });
    const { account } = objectOf(await client.request('account/read'));
    if (!isObject(account)) return unavailable('codex', now, 'not_logged_in', say('codexNoAccount'), stored);
    const identity =
      account['type'] === 'chatgpt'
        ? { account: filledText(account['email']), plan: filledText(account['planType']) }
        : { account: stored.account, plan: filledText(account['type']) ?? stored.plan };

    const answer = await client.request('account/rateLimits/read', { excludeResetCreditDetails: true });
    const limits = objectOf(objectOf(answer)['rateLimits']);
    const windows = windowsOf(limits, 'usedPercent', 'windowDurationMins', 'resetsAt');
    if (!windows.length) return unavailable('codex', now, 'error', say('codexNoWindow'), identity);
    const plan = filledText(limits['planType']) ?? identity.plan;
    const reading = available('codex', now, 'codex-app-server', { ...identity, plan }, windows);
    return { ...reading, credits: parseCredits(limits['credits']) };
  } finally {
    client.close();
  }
};

/** From the limits that a session noted at `notedAt`; null when all their windows are over. */
const readingOf = (
  limits: JsonObject,
  identity: AccountIdentity,
  now: number,
  notedAt: number,
  reason: string,
): ProviderSubscriptionUsage | null => {
  const windows = windowsOf(limits, 'used_percent', 'window_minutes', 'resets_at').filter(
    ({ resetsAt }) => resetsAt === null || resetsAt > now,
  );
  if (!windows.length) return null;
  const plan = filledText(limits['plan_type']) ?? identity.plan;
  const isFresh = now - notedAt <= ROLLOUT_FRESHNESS_MS;
  return {
    ...available('codex', now, 'codex-rollout', { ...identity, plan }, windows),
    fetchedAt: notedAt,
    credits: parseCredits(limits['credits']),
    ...(!isFresh && { status: 'stale', reason }),
  };
};

const windowsOf = (limits: JsonObject, percentKey: string, minutesKey: string, resetKey: string) =>
  [limits['primary'], limits['secondary']].flatMap((raw): SubscriptionWindow[] => {
    const fields = objectOf(raw);
    const [percent, minutes, resetsAt] = [percentKey, minutesKey, resetKey].map((key) => numberOf(fields[key]));
    if (percent === undefined || minutes === undefined || minutes < 1) return [];
    return [
      {
        kind: minutes <= LONGEST_SESSION_MINUTES ? 'session' : 'weekly',
        utilization: clampPercent(percent),
        resetsAt: resetsAt === undefined ? null : resetsAt * 1000,
        windowMinutes: Math.round(minutes),
        label: null,
      },
    ];
  });

const parseCredits = (raw: unknown): SubscriptionCredits | null => {
  if (!isObject(raw)) return null;
  const { balance, unlimited } = raw;
  const amount = typeof balance === 'string' ? Number.parseFloat(balance) : balance;
  return { balance: numberOf(amount) ?? null, unlimited: unlimited === true };
};
