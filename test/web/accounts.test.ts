import { globSync } from 'node:fs';
import { BotMessage } from '@halvek/shared/domain/bot/conversation';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { createToolKit } from '../../src/main/mcp/kit/index.ts';
import { lacks } from '../support/systemPackages.ts';
import { loginNews } from '../../src/main/web/tools/news.ts';
import { type Browser, startBrowser } from './startBrowser.ts';
import { webOver } from './webOver.ts';

describe.skipIf(lacks('certificates'))('accounts in a real browser', () => {
  let browser: Browser;
  let it: ReturnType<typeof webOver>;
  beforeAll(async () => void (browser = await startBrowser()));
  afterAll(() => browser.close());
  beforeEach(() => void (it = webOver(browser)));
  afterEach(() => it.stop());

  const ask = (botId: string, args: object = {}) => it.call('login_request', { reason: 'To read', ...args }, botId);
  const home = (args: object = {}, botId?: string) =>
    it.call('page_read', { url: ` ${browser.site.origin}`, ...args }, botId);

  test('two accounts on one site keep their own sessions, and tell whether these last', async () => {
    const { web, workspaceId, call } = it;
    const [first, second] = [it.accountId, it.addAccount('Second')];
    for (const [accountId, durability] of [
      [first, 'durable'],
      [second, 'session-only'],
    ] as const) {
      const { requestId } = await ask('bob', { accountId });
      expect(await call('login_confirm', { requestId }, 'bob')).toMatchObject({ code: 'web/confirm-user-only' });
      const opened = await Promise.all([1, 2].map(() => web.logins.open({ accountId, workspaceId, requestId })));
      expect(it.panesOf(accountId)).toEqual([opened[1]!.paneId]);
      expect((await web.accounts.check(accountId)).probe.title).toBe('Sign in');
      await it.signIn(accountId === first, accountId);
      expect(await call('login_confirm', { requestId }, 'bob')).toMatchObject({
        request: { status: 'confirmed' },
        durability,
      });
      expect((await home({ accountId }, 'bob')).page).toContain('Welcome, tester');
    }
    expect(await it.inPage('navigator.webdriver')).toBe(false);
  });

  test('only the person lets a bot in', async () => {
    const { web, call, accountId, state } = it;
    web.accounts.update(accountId, { status: 'active' });
    expect((await call('account_list', {}, 'bob')).accounts).toEqual([
      { accountId, label: 'Club', site: browser.site.origin, approval: 'needed' },
    ]);
    expect(await home({}, 'bob')).toMatchObject({ code: 'web/grant-required' });

    const { requestId, kind } = await ask('bob');
    expect(kind).toBe('approval');
    expect(await call('login_wait', { requestId })).toMatchObject({ code: 'web/not-found' });
    expect(await call('login_wait', { requestId, timeoutMs: 1 }, 'bob')).toMatchObject({ ok: true, timedOut: true });
    web.decideApproval('bob', accountId, 'once');
    expect(await home({}, 'bob')).toMatchObject({ ok: true });
    it.turn.runId = crypto.randomUUID();
    expect(await home({}, 'bob')).toMatchObject({ code: 'web/grant-required' });

    const waiting = call('login_wait', { requestId }, 'bob');
    web.setGrant('bob', accountId, 'deny');
    expect(await waiting).toMatchObject({ timedOut: false, request: { status: 'canceled' } });
    expect(await ask('bob', { accountId: undefined, site: browser.site.origin })).toMatchObject({
      code: 'web/grant-denied',
    });
    expect(state.web.listWebAccounts()).toHaveLength(1);
  });

  test('a bot that names one of two accounts at a site gets that one, and hears which one it got', async () => {
    it.guards.maxOpenLogins = 10;
    const site = browser.site.origin;
    for (const label of ['Work', 'Associação']) it.addAccount(label);
    const twin = it.addAccount('Other');
    it.web.accounts.update(twin, { label: 'Work' });
    it.web.setGrant('dan', twin, 'always');
    const asked = async (botId: string, label?: string) => {
      const answer = await ask(botId, { accountId: undefined, site, label });
      return [answer.label, answer.next.startsWith('This ask is for the account "Club"')];
    };
    expect([await asked('ada', 'work '), await asked('bob'), await asked('eve', 'Third')]).toEqual([
      ['Work', false],
      ['Club', false],
      ['Club', true],
    ]);
    expect(await asked('bob', 'associacao')).toEqual(['Associação', false]);
    expect(await ask('dan', { accountId: undefined, site, label: 'Work' })).toMatchObject({ accountId: twin });
  });

  test('a request waits longer than its bot, which is told of the late answer once', async () => {
    const { web, state, turn, accountId, workspaceId } = it;
    it.guards.loginTtlMs = 0;
    const old = await ask('eve');
    // The bot may ask anew by then, and has one request all the same.
    const request = await ask('eve');
    expect(state.web.getWebLoginRequest(old.requestId)!.status).toBe('expired');
    const news = () => loginNews(state.web, { ...turn, botId: 'eve' });
    expect(news()).toMatchObject([{ text: expect.stringContaining(`${request.requestId}, `) }]);

    // Nor may it say for the person, long after they had looked at the login, that they are in.
    const { requestId: looked } = request;
    await web.logins.open({ accountId, workspaceId, requestId: looked });
    expect(await it.call('login_confirm', { requestId: looked }, 'eve')).toMatchObject({
      code: 'web/confirm-user-only',
    });

    web.logins.cancel(looked);
    const [told] = news();
    expect(told!.text).toContain('The user said no.');
    told!.heard!();
    expect(news()).toEqual([]);

    const { requestId } = await ask('eve');
    const wait = async () => (await it.call('login_wait', { requestId, timeoutMs: 1 }, 'eve')).next;
    expect(await wait()).toContain('tell the user in the conversation');
    Object.assign(turn, { delegationId: 'task' });
    expect(await wait()).toContain('tell the user through the bot that asked you (with bot_task_ask)');
  });

  test('who signs in by themselves answers the bots that wait for it; one without their OK now asks for that', async () => {
    const requests = [await ask('ada'), await ask('bob')];
    await it.web.logins.noteSignIn(it.accountId);
    const ends = requests.map(({ requestId }) => it.state.web.getWebLoginRequest(requestId));
    expect(ends).toMatchObject([{ status: 'confirmed' }, { kind: 'approval', status: 'pending' }]);
  });

  test('only the person answers other bots’ requests, and who has opened the login for a bot can still tell it that they are in', async () => {
    const { web, accountId, workspaceId, state, call } = it;
    const [{ requestId: adas }, { requestId: bobs }] = [await ask('ada'), await ask('bob')];
    const openFor = (requestId: string) => web.logins.open({ accountId, workspaceId, requestId });
    await openFor(adas);
    await call('login_confirm', { requestId: adas });
    expect(state.web.getWebLoginRequest(bobs)).toMatchObject({ kind: 'login', status: 'pending' });
    await openFor(bobs);
    await web.logins.noteSignIn(accountId);
    expect(await call('login_confirm', { requestId: bobs }, 'bob')).toMatchObject({ request: { status: 'confirmed' } });
  });

  test('the 61st call of a turn is refused, and any call while the feature is off', async () => {
    for (let calls = 0; calls < 60; calls++) expect(await it.call('account_list')).toMatchObject({ ok: true });
    expect(await it.call('account_list')).toMatchObject({ code: 'web/turn-limit' });
    it.guards.enabled = false;
    expect(await it.call('account_list', {}, 'bob')).toMatchObject({ code: 'web/disabled' });
  });

  test('removing an account ends all that uses it, and leaves no session', async () => {
    const { web, accountId, call } = it;
    const profiles = () => globSync('browser/Default/Storage/ext/*/*/Cookies', { cwd: browser.file('') }).length;
    await it.list('/login');
    await it.signIn(true);
    await home();
    const before = profiles();
    const waiting = call('login_wait', await ask('bob'), 'bob');
    const reading = home({ url: `${browser.site.origin}/never` });
    await expect.poll(() => browser.site.got('/never')).toHaveLength(1);
    expect(await home()).toMatchObject({ code: 'web/busy' });

    const removal = web.deleteAccount(accountId);
    expect(await it.list('/')).toMatchObject({ code: 'web/account-revoked' });
    expect(await removal).toMatchObject({ wiped: true, panesClosed: 1, grants: 1, loginRequests: 1 });
    expect(await reading).toMatchObject({ code: 'web/account-revoked' });
    expect(await waiting).toMatchObject({ request: { status: 'canceled', resolvedBy: 'system' } });
    expect(profiles()).toBe(before - 1);
    await expect.poll(() => it.windows.map(({ closed }) => closed)).toEqual([true]);
  });

  test('a window that is closed under a typing bot takes its pane along, but not the session', async () => {
    await it.list('/login');
    await it.signIn(false);
    const typing = it.call('page_act', {
      ...it.aim(await it.list('/'), 'Your post'),
      action: 'type',
      text: 'a\n'.repeat(900),
    });
    await expect.poll(() => it.inPage('document.forms[0].text.value')).not.toBe('');
    await it.windows[0]!.close();
    expect(await typing).toMatchObject({ code: 'web/no-window' });
    await expect.poll(() => it.windows[0]!.closed).toBe(true);
    expect((await it.call('page_elements')).page).toContain('[title] Club'); // at once, while the old pane still goes
    await expect.poll(() => it.state.get().panes).toHaveLength(1);
  });

  test('a bot and the person who want the window at once share it, and it goes where the person wants', async () => {
    const { web, accountId, workspaceId } = it;
    web.accounts.update(accountId, { loginUrl: `${browser.site.origin}/login` });
    const listing = it.list('/results');
    const [{ paneId }, list] = await Promise.all([web.logins.open({ accountId, workspaceId }), listing]);
    expect(list).toMatchObject({ ok: true });
    expect(it.panesOf(accountId)).toEqual([paneId]);
    expect(await it.inPage('location.pathname')).toBe('/login');

    await it.paneOf().load('about:blank'); // as after a restart
    expect((await it.call('page_elements')).page).toContain('[title] Sign in');
  });

  test('who signs in while the page still loads is known to be at its window', async () => {
    const { web, accountId, workspaceId, state } = it;
    web.accounts.update(accountId, { loginUrl: `${browser.site.origin}/unfinished` });
    const { requestId } = await ask('bob');
    const opening = web.logins.open({ accountId, workspaceId, requestId });
    const request = () => state.web.getWebLoginRequest(requestId);
    await expect.poll(() => it.inPage('document.body.innerText').catch(() => '')).toBe('Fine');
    expect(request()).toMatchObject({ status: 'pending', paneId: it.panesOf(accountId)[0] });
    await it.inPage('stop()');
    await opening;
    expect(request()).toMatchObject({ status: 'browser_open' });
  });

  test('a chat that is emptied while the window opens for its request leaves the person at the sign-in page', async () => {
    const { web, accountId, workspaceId, state } = it;
    web.accounts.update(accountId, { loginUrl: `${browser.site.origin}/login` });
    const { requestId } = await ask('bob');
    const opening = web.logins.open({ accountId, workspaceId, requestId });
    await expect.poll(() => it.panesOf(accountId), { interval: 1 }).toHaveLength(1);
    state.web.removeWebLoginRequests([state.web.getWebLoginRequest(requestId)!.conversationId]);
    expect(await opening).toEqual({ paneId: it.panesOf(accountId)[0], request: null });
    expect(await it.inPage('location.pathname')).toBe('/login');
    expect(await it.list('/results')).toMatchObject({ code: 'web/busy' }); // they still sign in
  });

  test('while the person signs in, no bot takes the window from them, even when they look for a code elsewhere', async () => {
    const { web, accountId, workspaceId } = it;
    const { requestId } = await ask('bob');
    await web.logins.open({ accountId, workspaceId, requestId });
    await it.inPage(`void (location.href = '/login')`);
    const inTheWay = { code: 'web/busy', message: expect.stringContaining('to sign in') };
    expect(await it.list('/results')).toMatchObject(inTheWay);
    const login = await it.call('page_elements'); // looking disturbs nobody
    expect(await it.call('page_act', { stateToken: login.stateToken, action: 'press' })).toMatchObject(inTheWay);
    expect(it.state.web.webRefusals(it.turn.runId)).toMatchObject([{ code: 'web/busy' }, { code: 'web/busy' }]);
    expect(await it.inPage('location.pathname')).toBe('/login');
    browser.site.requests.length = 0;
    await web.logins.confirm(requestId, 'user');
    expect(browser.site.requests).toEqual([]); // many a page ends the session that it finds
    expect(await it.list('/results')).toMatchObject({ ok: true });

    web.accounts.update(accountId, { status: 'unknown' });
    await it.windows[0]!.close();
    await expect.poll(() => it.panesOf(accountId)).toEqual([]);
    // The bot comes while their window is still opening.
    const opening = web.logins.open({ accountId, workspaceId });
    await expect.poll(() => it.panesOf(accountId), { interval: 1 }).toHaveLength(1);
    expect(await it.list('/results')).toMatchObject(inTheWay);
    await opening;
    await it.inPage(`void (location.href = '${browser.site.otherSite}/login')`);
    await expect.poll(() => it.call('page_elements')).toMatchObject(inTheWay);
    await it.windows.at(-1)!.close();
    await expect.poll(() => it.panesOf(accountId)).toEqual([]);
    expect(await it.list('/results')).toMatchObject({ ok: true });
  });

  test('a run that breaks off has noted what was pressed and for whom, and nothing else that was typed', async () => {
    const { state, turn, list, call, aim } = it;
    const question = { id: turn.runId, runId: turn.runId, conversationId: 'chat', botId: 'ada', role: 'user' };
    state.botMessages.appendBotMessage(BotMessage.parse({ ...question, text: 'Write to all', createdAt: 0 }));
    const row = (name: string) => `<tr><td>${name}<td><button>Remind</button>`;
    const fields = '<input aria-label=To><input aria-label=Code><textarea aria-label=Text></textarea>';
    let page = await list('/mail', `<title>Mail</title>${fields}<table>${row('Ana Reis')}${row('Ben Silva')}</table>`);
    for (const [name, act] of [
      ['To', { action: 'type', text: 'ana@site.com, Ben <ben@site.com>' }],
      ['To', { action: 'type', text: '+351 912 000 444', replace: true }],
      ['Code', { action: 'type', text: '4711 0815' }],
      ['Text', { action: 'type', text: 'The gate code is 4711' }],
      ['Remind', { action: 'click' }],
    ] as const)
      page = await call('page_act', { ...aim(page, name), ...act });
    const [{ steps } = {}] = state.botMessages.listBotMessages({ conversationId: 'chat', limit: 1 }).messages;
    const noted = steps?.map((step) => step.replace(/^\S+ /, ''));
    expect(noted).toEqual([
      'type ana@site.com ben@site.com To on Mail → reached the page',
      'type +351 912 000 444 To on Mail → reached the page',
      'click Remind Ana Reis on Mail → reached the page',
    ]);
  });

  test('there is no way round: to another site, to local files, or through the maestro', async () => {
    const { origin, otherSite } = browser.site;
    const local = `http://FILES.localhost:80${browser.file('cert')}`;
    expect(await home({ url: otherSite })).toMatchObject({ code: 'web/origin-mismatch' });
    // Many a site sends those whose session is over elsewhere to sign in.
    expect(await it.list(`/go?to=${otherSite}/login`)).toMatchObject({
      code: 'web/origin-mismatch',
      next: expect.stringContaining('ask for a login with web_login_request'),
    });
    expect(await home({ url: `${origin}/go?to=${local}` })).toMatchObject({ code: 'web/origin-mismatch' });
    expect(await ask('bob', { accountId: undefined, site: local })).toMatchObject({ code: 'web/invalid-origin' });

    await it.list('/about');
    const [own] = it.state.get().panes;
    const plain = await it.state.panes.createPane({ workspaceId: it.workspaceId, adapter: 'browser' });
    const loads = async (paneId: string, url: string) => (await it.panes.require(paneId).load(url)).ok;
    expect([
      await loads(own!.id, browser.file('cert')),
      await loads(plain.id, local),
      await loads(plain.id, browser.file('cert')),
    ]).toEqual([false, false, true]);
    const maestro = { caller: 'maestro', missionId: null, paneId: null, botId: null, server: null } as const;
    expect([own!, plain].map((pane) => createToolKit(it.state).ownPane(maestro, pane))).toEqual([false, true]);
  });
});
