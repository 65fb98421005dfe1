/** Asks Cursor for the use of the account that its CLI is logged in with. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { SubscriptionWindow } from '@halvek/shared/domain/subscriptionUsage';
import { numberOf, objectOf } from '../../common/jsonFields.ts';
import { vendorUrl } from '../../common/endpoints.ts';
import { filledText, readJson } from '../logins.ts';
import { commandExists } from '../../common/program.ts';
import { run } from '../../common/run.ts';
import { available, clampPercent, MONTH_MINUTES, toEpochMs, unavailable, type UsageReader } from './reading.ts';
import { requestJson } from './requestJson.ts';
import { say } from './texts.ts';

const KEYCHAIN_TIMEOUT_MS = 3000;

export const readCursorSubscriptionUsage: UsageReader = async (now) => {
  const token = await findToken();
  if (!token) {
    return (await commandExists('cursor-agent'))
      ? unavailable('cursor', now, 'not_logged_in', say('noLogin', { name: 'Cursor', command: 'cursor-agent login' }))
      : unavailable('cursor', now, 'not_installed', say('notFound', { name: 'Cursor', command: 'cursor-agent' }));
  }
  const config = objectOf(await readJson(join(homedir(), '.cursor/cli-config.json')));
  const identity = { account: filledText(objectOf(config['authInfo'])['email']), plan: null };
  const headers = {
    Authorization: `Bearer ${token}`,
    'Connect-Protocol-Version': '1',
    'Content-Type': 'application/json',
  };
  const answer = await requestJson(vendorUrl('cursorUsage'), { method: 'POST', headers, body: '{}' }, 'Cursor');
  const failed = (status: 'not_logged_in' | 'error', reason: string) =>
    unavailable('cursor', now, status, reason, identity);
  if (!answer.ok && answer.kind === 'auth') {
    return failed('not_logged_in', `${answer.reason} ${say('cursorAgain')}`);
  }
  if (!answer.ok) return failed('error', answer.reason);
  const window = parseCursorPeriodUsage(answer.payload);
  if (!window) return failed('error', say('cursorUnknownShape'));
  return available('cursor', now, 'cursor-api', identity, [window]);
};

const findToken = async (): Promise<string | null> => {
  const { CURSOR_AUTH_FILE, XDG_CONFIG_HOME } = process.env;
  const candidates = [
    filledText(CURSOR_AUTH_FILE),
    join(filledText(XDG_CONFIG_HOME) ?? join(homedir(), '.config'), 'cursor/auth.json'),
    join(homedir(), '.cursor/auth.json'),
  ];
  for (const path of candidates) {
    const token = path && filledText(objectOf(await readJson(path))['accessToken']);
    if (token) return token;
  }
  if (process.platform !== 'darwin') return null;
  const args = ['find-generic-password', '-s', 'cursor-access-token', '-a', 'cursor-user', '-w'];
  const { ok, stdout } = await run('security', args, { timeoutMs: KEYCHAIN_TIMEOUT_MS });
  return ok ? stdout.trim() || null : null;
};

export const parseCursorPeriodUsage = (payload: unknown): SubscriptionWindow | null => {
  const { planUsage, billingCycleStart, billingCycleEnd } = objectOf(payload);
  const percent = numberOf(objectOf(planUsage)['totalPercentUsed']);
  if (percent === undefined) return null;
  const [start, end] = [toEpochMs(billingCycleStart), toEpochMs(billingCycleEnd)];
  const span = start !== null && end !== null && end > start ? Math.round((end - start) / 60_000) : null;
  return {
    kind: 'monthly',
    utilization: clampPercent(percent),
    resetsAt: end,
    windowMinutes: span || (end === null ? null : MONTH_MINUTES),
    label: null,
  };
};
