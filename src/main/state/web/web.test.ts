import type { BotAnswerCard } from '@halvek/shared/domain/bot/answerCard';
import { expect, test, vi } from 'vitest';
import { testFileState } from '../testFileState.ts';
import { testState } from '../testing.ts';
import { webSessionGuardsFromEnv } from './guards.ts';

const byUser = { kind: 'user' } as const;
const refused = (run: () => unknown, code: string, message: string) =>
  expect(run).toThrow(expect.objectContaining({ code, message }));

test('an account belongs to one site for good, and what does not fit is refused', async () => {
  const { state, snapshot, expectSaved } = testFileState();
  const { web } = state;
  const account = web.createWebAccount({ label: ' Shop ', site: ' HTTPS://Shop.Example:443/cart?x=1' }, byUser);
  const site = 'https://shop.example';
  expect(account).toMatchObject({ label: 'Shop', site, loginUrl: site, probeUrl: site, actionsAllowed: false });
  expect(account.partition).toBe(`persist:evu-web-${account.id}`);
  await expectSaved();

  const create = (label: string, address: string, loginUrl?: string) => () =>
    web.createWebAccount({ label, site: address, loginUrl }, { kind: 'bot', botId: 'b' });
  refused(create('x', 'ftp://a'), 'web/invalid-origin', '"ftp://a" is not an http(s) site address.');
  refused(create(' SHOP', `${site}/`), 'web/duplicate', `You already have an account called "SHOP" at ${site}.`);
  expect(create('  ', site)).toThrow('Too small');
  expect(create('x', site, 'https://elsewhere.example')).toThrow('same-origin');
  expect(() => web.updateWebAccount(account.id, { probeUrl: 'https://elsewhere.example' })).toThrow('same-origin');
  expect(snapshot.webAccounts).toEqual([account]);

  expect(web.updateWebAccount(account.id, { label: ' Mine ', actionsAllowed: true })).toEqual({
    ...account,
    label: 'Mine',
    actionsAllowed: true,
  });
  await expectSaved();
  web.touchWebAccount(account.id, { lastUsedAt: 5, status: 'active', durability: 'durable' });
  await expectSaved();
  refused(() => web.touchWebAccount('gone', {}), 'web/not-found', 'web account gone not found');

  for (let n = 1; n < 20; n++) create(`Shop ${n}`, site)();
  const more = create('Shop', site);
  refused(more, 'web/account-limit', 'You already have 20 web accounts — remove one before adding another.');
  web.deleteWebAccount(account.id);
  expect(more()).toMatchObject({ createdBy: { kind: 'bot', botId: 'b' } });
  await expectSaved();
});

test('after a start, a sign-in that ended with the app is not told as one that lasts', async () => {
  const { state, expectSaved } = testFileState();
  const { web } = state;
  const statusAfterStart = (durability: 'durable' | 'session-only') => {
    const { id } = web.createWebAccount({ label: durability, site: 'https://shop.example' }, byUser);
    web.touchWebAccount(id, { status: 'active', durability });
    web.forgetShortSignIns();
    return web.getWebAccount(id)!.status;
  };
  expect([statusAfterStart('durable'), statusAfterStart('session-only')]).toEqual(['active', 'unknown']);
  await expectSaved();
});

test('a login request ends once, and how it ended stays', async () => {
  const { state, expectSaved } = testFileState();
  const { web } = state;
  const { id: accountId } = web.createWebAccount({ label: 'Shop', site: 'https://shop.example' }, byUser);
  const ask = (botId: string) =>
    web.createWebLoginRequest({ accountId, botId, conversationId: 'c', runId: 'run', reason: undefined });
  const request = ask('b1');
  expect(request).toMatchObject({ kind: 'login', status: 'pending', createdAt: 1000, expiresAt: 601_000 });
  refused(() => ask('b1'), 'web/login-pending', 'This bot already has a login request open for this account.');
  expect(web.webRefusals('run')).toHaveLength(1);
  const [second] = [ask('b2'), ask('b3')];
  refused(() => ask('b4'), 'web/login-limit', 'There are already 3 logins waiting — finish one first.');
  await expectSaved();

  web.updateWebLoginRequest(request.id, { status: 'browser_open', paneId: 'p' });
  const ended = web.updateWebLoginRequest(request.id, { status: 'confirmed', resolvedBy: 'user' });
  expect(ended).toMatchObject({ paneId: 'p', resolvedAt: Date.now(), resolvedBy: 'user' });
  await expectSaved();
  const confirm = () => web.updateWebLoginRequest(request.id, { status: 'canceled' });
  refused(confirm, 'web/login-settled', 'This login request is already confirmed.');
  expect(web.updateWebLoginRequest(request.id, { paneId: null })).toEqual({ ...ended, paneId: null });
  expect(web.updateWebLoginRequest(second.id, { status: 'canceled' }).resolvedBy).toBe('system');
  const gone = () => web.updateWebLoginRequest('gone', { status: 'canceled' });
  refused(gone, 'web/not-found', 'login request gone not found');

  web.updateWebLoginRequest(ask('b1').id, { status: 'browser_open', paneId: 'p' });
  await expectSaved();
  expect([web.expireOpenWebLoginRequests(), web.expireOpenWebLoginRequests()]).toEqual([2, 0]);
  const expired = { status: 'expired', paneId: null, isUnread: true, resolvedAt: Date.now(), resolvedBy: 'system' };
  expect(web.listWebLoginRequests({ status: 'expired' })).toMatchObject([expired, expired]);
  expect(web.getWebLoginRequest(request.id)?.status).toBe('confirmed');
  await expectSaved();
  web.removeWebLoginRequests([request.conversationId]);
  expect(web.getWebLoginRequest(request.id)).toBeNull();
  await expectSaved();
});

test('a bot has one answer for each account, and both go with the account', async () => {
  const { state, snapshot, pushes, expectSaved } = testFileState();
  const { web } = state;
  const { id } = web.createWebAccount({ label: 'Shop', site: 'https://shop.example' }, byUser);
  expect(web.decideWebApproval('b1', id, 'once')).toBeNull();
  expect(snapshot.webAccountGrants).toEqual([]);
  web.decideWebApproval('b1', id, 'always');
  await expectSaved();
  web.decideWebApproval('b1', id, 'deny');
  expect(snapshot.webAccountGrants).toMatchObject([{ mode: 'deny', createdAt: 1000, updatedAt: Date.now() }]);
  await expectSaved();
  web.upsertWebAccountGrant('b2', id, 'always');
  expect(web.revokeWebAccountGrant('b2', id)).toBe(true);
  await expectSaved();
  pushes.length = 0;
  expect(web.revokeWebAccountGrant('b2', id)).toBe(false);
  expect(pushes).toEqual([]);
  refused(() => web.decideWebApproval('b1', 'gone', 'once'), 'web/not-found', 'web account gone not found');

  web.createWebLoginRequest({ accountId: id, botId: 'b1', conversationId: 'c', runId: 'run' });
  expect(web.deleteWebAccount(id)).toEqual({ accountId: id, grants: 1, loginRequests: 1 });
  expect(web.webAccountsView()).toMatchObject({ accounts: [], grants: [] });
  await expectSaved();
});

test('cards and pictures reach one answer of their own bot and run', () => {
  const { web } = testState().state;
  const cards = Array.from({ length: 13 }, (_, n) => ({ id: String(n) }) as BotAnswerCard);
  const pictures = Array.from({ length: 9 }, (_, n) => `https://shop.example/${n}`);
  web.putWebAnswerCards('b1', 'run', cards);
  web.putWebItemImages('b1', 'run', 'item', pictures);
  expect(web.takeWebAnswerCards('b2', 'run')).toEqual([]);
  expect(web.takeWebAnswerCards('b1', 'run')).toEqual(cards.slice(0, 12));
  expect(web.takeWebAnswerCards('b1', 'run')).toEqual([]);
  expect(web.getWebItemImages('b1', 'run', 'item')).toEqual(pictures.slice(0, 8));

  for (const run of ['run', 'another run']) web.putWebAnswerCards('b2', run, cards.slice(0, 1));
  web.clearWebAnswerCards('run');
  expect(web.getWebItemImages('b1', 'run', 'item')).toEqual([]);
  expect(web.takeWebAnswerCards('b2', 'run')).toEqual([]);
  expect(web.takeWebAnswerCards('b2', 'another run')).toHaveLength(1);
});

test.each([
  [undefined, true],
  [' ', true],
  ['Yes', true],
  [' OFF ', false],
  ['0', false],
])('the switch of web sessions set to "%s"', (value, enabled) => {
  expect(webSessionGuardsFromEnv({ EVU_WEB_SESSIONS: value }).enabled).toBe(enabled);
});

test('a wrong word for the switch is told at every use; a right one holds for the run', () => {
  const { web } = testState().state;
  const create = () => web.createWebAccount({ label: 'Shop', site: 'https://shop.example' }, byUser);
  vi.stubEnv('EVU_WEB_SESSIONS', 'Of');
  const advice = 'EVU_WEB_SESSIONS="Of" is not a switch. Use "off" to disable web sessions, or unset it.';
  refused(create, 'web/unavailable', advice);
  refused(create, 'web/unavailable', advice);
  vi.stubEnv('EVU_WEB_SESSIONS', 'off');
  refused(create, 'web/disabled', 'Web sessions are switched off in this install.');
  vi.unstubAllEnvs();
  expect(web.webSessionGuards().enabled).toBe(false);
});
