import { randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmdirSync, statSync, writeFileSync } from 'node:fs';
import type { FigmaSource, IntegrationOAuthToken } from '@halvek/shared/domain/integrations';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { PERSONAL_TOKEN, startProviders } from '../../../test/peers/providers.ts';
import { Secrets } from '../../runtime/secrets.ts';
import { figmaOAuthOf, supabaseToken } from '../cli/integrationServers.ts';
import { testBridge } from '../companion/testing.ts';
import { SkillInstaller } from '../skills/installer.ts';
import { SkillStore } from '../skills/store.ts';
import { publishRepository, scratchMachine } from '../sources/testSources.ts';
import { aColumn, aMission, aWorkspace } from '../state/testing.ts';
import { FigmaImportService } from './figma/imports.ts';
import { integrationHandlers } from './handlers.ts';
import { redirectUriFor } from './oauth/callbackBase.ts';
import { figmaProvider } from './oauth/providers.ts';
import { AuthRelay } from './oauth/relay.ts';
import { OAuthTokenStore } from './oauth/tokenStore.ts';
import { createIntegrationStack } from './stack.ts';

const secrets = new Secrets(randomBytes(32), true);
const aSource = (id: string, mode: FigmaSource['mode'], personalAccessToken = ''): FigmaSource => ({
  id,
  name: id,
  mode,
  personalAccessToken,
  fileUrls: [],
  notes: '',
});
const remote = aSource('remote', 'remote');
const common = { name: 'Shop', notes: '' };
const supabase = {
  ...common,
  id: 'sb',
  authMode: 'oauth' as const,
  personalAccessToken: PERSONAL_TOKEN,
  organizationId: null,
  projectRef: null,
  readOnly: true,
};
const vercel = {
  ...common,
  id: 'vc',
  authMode: 'token' as const,
  accessToken: PERSONAL_TOKEN,
  teamId: 't1',
  projectId: null,
  projectName: null,
};
const FIGMA_AUTH = '/api/integrations/figma/auth';

/** The real bridge, with the stack beside it and the providers behind it. */
const aStack = async (fields: Partial<AppSnapshot> = {}) => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const machine = scratchMachine();
  const providers = await startProviders();
  onTestFinished(providers.stop);
  const noKeys = { FIGMA_API_KEY: '', SUPABASE_ACCESS_TOKEN: '', VERCEL_TOKEN: '' };
  for (const [name, value] of Object.entries({ ...providers.env, ...noKeys })) vi.stubEnv(name, value);
  const workspace = aWorkspace({
    path: machine.folder('shop', { 'README.md': '' }),
    figmaSources: [
      remote,
      aSource('good', 'token', PERSONAL_TOKEN),
      aSource('bad', 'token', 'old'),
      aSource('none', 'token'),
    ],
    supabaseConnections: [supabase],
    vercelConnections: [vercel, { ...vercel, id: 'later', authMode: 'oauth' }],
  });
  const store = new SkillStore();
  let stack!: Awaited<ReturnType<typeof createIntegrationStack>>;
  const notices: string[] = [];
  const bridge = await testBridge(
    { workspaces: [workspace, aWorkspace({ id: 'other' })], activeWorkspaceId: workspace.id, ...fields },
    {
      extend:
        ({ state, broadcast, listen }) =>
        async (port) => {
          listen('test', (channel, payload) => channel === 'user:notify' && notices.push((payload as Error).message));
          const skills = { store, installer: new SkillInstaller(store) };
          const options = { state, folder: machine.root, secrets, skills, env: process.env, broadcast, listen };
          return (stack = await createIntegrationStack(options, port));
        },
    },
  );
  bridge.state.attachSkills(store);
  const handlers = integrationHandlers(bridge.state.workspaces, () => stack.relays);
  const startFigma = async () =>
    (await bridge.ask(`POST ${FIGMA_AUTH}`, { body: { sourceId: 'remote' } })).data.request;
  const authorizeFigma = async () => {
    const { id, authorizeUrl } = await startFigma();
    return bridge.ask(`POST ${FIGMA_AUTH}/${id}/complete`, { body: { code: await providers.consent(authorizeUrl) } });
  };
  return {
    ...machine,
    ...bridge,
    stack,
    store,
    providers,
    notices,
    handlers,
    workspaceId: workspace.id,
    startFigma,
    authorizeFigma,
  };
};

describe('connections', () => {
  test('each outcome has its code, and only those of the workspace are tried', async () => {
    const { handlers, workspaceId, providers } = await aStack();
    const figma = (sourceId: string) => handlers['figma:test']({ workspaceId, sourceId });
    expect(await Promise.all(['good', 'bad', 'none', 'remote'].map(figma))).toMatchObject([
      { ok: true, user: '<ana>', message: 'Connected to Figma as <ana>.' },
      { ok: false, code: 'rejected' },
      { code: 'no_token' },
      { code: 'remote_oauth' },
    ]);
    const asked = { workspaceId, connectionId: 'vc' };
    expect(await handlers['supabase:test']({ workspaceId, connectionId: 'sb' })).toMatchObject({
      code: 'oauth_required',
    });
    expect(await handlers['vercel:test'](asked)).toMatchObject({ ok: true, user: 'ana' });
    expect(await handlers['vercel:listProjects'](asked)).toEqual([{ id: 'a/b', name: 'shop-web', teamId: 't1' }]);
    const environments = await handlers['vercel:listEnvironments']({ ...asked, projectId: 'a/b' });
    expect(environments.map(({ keys }) => keys)).toEqual([['URL'], ['URL'], []]);
    await expect(handlers['vercel:listProjects']({ ...asked, connectionId: 'later' })).rejects.toThrow(
      'refused the token (HTTP 401). Paste a new one.',
    );
    await expect(handlers['vercel:test']({ ...asked, workspaceId: 'other' })).rejects.toThrow('not found in workspace');
    const foreign = { ...asked, workspaceId: 'other', provider: 'vercel' as const };
    expect(() => handlers['integration:oauthRequest'](foreign)).toThrow('not found in workspace');

    vi.stubEnv('FIGMA_API_KEY', 'sec\nret');
    expect((await figma('none')).message).not.toContain('sec');
    providers.stop();
    await expect
      .poll(() => figma('good'))
      .toMatchObject({ code: 'unreachable', message: expect.stringContaining('[ECONNREFUSED]') });
  });
});

describe('authorisations', () => {
  test('the browser comes back with a code, once; the token serves the connection and is sealed', async () => {
    const { handlers, workspaceId, providers, root, notices } = await aStack();
    const asked = { workspaceId, connectionId: 'sb' };
    const request = await handlers['integration:oauthRequest']({ ...asked, provider: 'supabase' });
    const back = await providers.consent(request.authorizeUrl);
    const page = await fetch(back);
    expect([page.status, await page.text()]).toEqual([200, expect.stringContaining('Supabase as ana@example.com')]);
    expect((await fetch(back)).status).toBe(400);
    expect(providers.clients).toEqual(['Halvek Evu (evu-supabase)']);
    expect(notices).toEqual(['Supabase (Shop): Authorized on Supabase as ana@example.com.']);
    expect(await handlers['supabase:listProjects'](asked)).toEqual([
      { ref: 'kqzvjx', name: 'shop', organizationId: 'org' },
    ]);

    const file = `${root}/integrations-oauth.json`;
    expect(readFileSync(file, 'latin1')).not.toContain(supabaseToken(supabase));
    expect(statSync(file).mode & 0o777).toBe(0o600);
    expect((await OAuthTokenStore.open(file, secrets)).get('sb')?.accessToken).toBe(supabaseToken(supabase));
  });

  test('what is refused leaves the request pending; a newer one, or time, ends it', async () => {
    const { ask, startFigma, providers, request } = await aStack();
    const [older, newer] = [await startFigma(), await startFigma()];
    const complete = (id: string, body: object) => ask(`POST ${FIGMA_AUTH}/${id}/complete`, { body });
    const start = (provider: string, body: object) => ask(`POST /api/integrations/${provider}/auth`, { body });
    const refusals = [
      await complete(older.id, { code: 'x' }),
      await complete(newer.id, { redirectUrl: await providers.consent(older.authorizeUrl) }),
      await complete(newer.id, { code: 7 }),
      await complete(newer.id, { code: ' ' }),
      await complete('none', { code: 'x' }),
      await start('figma', { sourceId: 'good' }),
      await start('figma', { sourceId: 'remote', callbackBaseUrl: 'https://evil.example' }),
      await start('vercel', { connectionId: 'later' }),
    ];
    expect(refusals.map(({ status, code }) => `${status} ${code}`)).toEqual([
      '409 FIGMA_AUTH_NOT_PENDING',
      '400 FIGMA_AUTH_BAD_STATE',
      '400 BAD_REQUEST',
      '400 FIGMA_AUTH_BAD_REQUEST',
      '404 NOT_FOUND',
      '409 FIGMA_AUTH_NOT_APPLICABLE',
      '400 FIGMA_AUTH_BAD_CALLBACK',
      '409 INTEGRATION_AUTH_NOT_CONFIGURED',
    ]);
    expect((await ask(`GET ${FIGMA_AUTH}`)).data.request).toEqual(newer);
    expect((await complete(newer.id, { code: 'wrong' })).data.request).toMatchObject({
      status: 'failed',
      message: expect.stringContaining('invalid_grant'),
    });

    const denied = await request(`GET ${FIGMA_AUTH}/callback?state=${(await startFigma()).state}&error=<no>`, {
      token: '',
    });
    expect([denied.status, await denied.text()]).toEqual([400, expect.stringContaining('authorization: &#60;no&#62;')]);
    const late = await startFigma();
    vi.useFakeTimers({ toFake: ['Date'], now: late.expiresAt });
    onTestFinished(() => void vi.useRealTimers());
    expect((await ask(`GET ${FIGMA_AUTH}/${late.id}`)).data.request.status).toBe('expired');
  });

  test('a token is refreshed once however slow the server is, and one revoked meanwhile stays gone', async () => {
    const { ask, authorizeFigma, providers, stack, root, state, workspaceId } = await aStack();
    expect((await authorizeFigma()).data.request).toMatchObject({ status: 'completed', user: '<ana>' });
    const first = figmaOAuthOf(remote)!.accessToken;
    const { figma } = stack.relays;
    state.workspaces.activateWorkspace('other'); // while a mission still runs in the first
    await Promise.all([figma.sweep(), figma.sweep()]);
    state.workspaces.activateWorkspace(workspaceId);
    expect([providers.tokenRequests, figmaOAuthOf(remote)!.accessToken === first]).toEqual([2, false]);
    await figma.sweep();
    const tested = await ask('POST /api/integrations/figma/test', { body: { sourceId: 'remote' } });
    expect(tested.data).toMatchObject({ ok: true, user: { handle: '<ana>' } });
    await authorizeFigma();
    expect(providers.clients).toHaveLength(1);

    const slow = Promise.withResolvers<void>();
    providers.hold = slow.promise;
    const sweeping = figma.sweep();
    await ask(`DELETE ${FIGMA_AUTH}?sourceId=remote`);
    slow.resolve();
    await sweeping;
    expect([providers.tokenRequests, figmaOAuthOf(remote)]).toEqual([5, null]);
    expect((await OAuthTokenStore.open(`${root}/figma-oauth.json`, secrets)).get('remote')).toBeNull();
  });

  test.each([
    [undefined, 'http://127.0.0.1:4820/api'],
    [' https://Desk.lan:8443/evu// ', 'https://desk.lan:8443/evu/api'],
    ['https://studio.example', 'https://studio.example/api'],
    ['http://localhost:9', 'http://localhost:9/api'],
    ['https://desk.lan', 'is not this bridge'],
    ['http://localhost?', 'query strings'],
    ['http://a:b@localhost', 'credentials'],
    ['ftp://localhost', 'scheme "ftp:"'],
  ])('the way back to %s', async (base, outcome) => {
    const bridge = { env: { EVU_BRIDGE_ORIGINS: 'https://studio.example/' }, port: 4820 };
    const way = async () => redirectUriFor(figmaProvider(), base, { host: 'desk.lan:8443' }, bridge);
    expect(await way().catch(String)).toContain(outcome);
  });

  test('a locked keyring leaves the file alone; a damaged file is kept beside the new one', async () => {
    const { home } = scratchMachine();
    const file = `${home}/tokens.json`;
    const token = { accessToken: 'secret' } as IntegrationOAuthToken;
    writeFileSync(file, JSON.stringify({ plain: token }));
    await (await OAuthTokenStore.open(file, secrets)).set('a', token);
    const locked = await OAuthTokenStore.open(file, null);
    await locked.set('b', token);
    const again = await OAuthTokenStore.open(file, secrets);
    expect([locked.get('b'), again.get('plain'), again.get('a'), again.get('b')]).toEqual([token, token, token, null]);

    const sealed = readFileSync(file);
    await (await OAuthTokenStore.open(file, new Secrets(randomBytes(32), true))).set('c', token);
    expect(readFileSync(`${home}/${readdirSync(home).find((name) => name.includes('damaged'))}`)).toEqual(sealed);
  });

  test('a refreshed token that could not be written is written by the next look', async () => {
    const { home } = scratchMachine();
    const file = `${home}/tokens.json`;
    const oauth = await OAuthTokenStore.open(file, secrets);
    mkdirSync(file); // nothing can take its place
    await oauth.set('a', { accessToken: 'fresh' } as IntegrationOAuthToken);
    rmdirSync(file);
    const provider = figmaProvider();
    await new AuthRelay({ provider, oauth, grantees: () => [] } as never).sweep();
    expect((await OAuthTokenStore.open(file, secrets)).get('a')?.accessToken).toBe('fresh');
  });
});

describe('Figma', () => {
  test('a source keeps its token unseen, and loses its authorisation with its kind', async () => {
    const { ask, authorizeFigma, state } = await aStack();
    const put = async (body: object) => (await ask('PUT /api/integrations/figma', { body })).data.source;
    const made = await put({ kind: 'token', personalAccessToken: 'figd_1' });
    expect(await put({ kind: 'token', id: made.id, label: ' ' })).toEqual(made);
    expect(made).toEqual({
      id: made.id,
      kind: 'token',
      label: 'Figma (token)',
      configured: true,
      authorized: false,
      authorizedAs: null,
    });
    await ask('DELETE /api/integrations/figma/bad');
    expect(state.get().workspaces[0]!.figmaSources.map(({ id }) => id)).toEqual(['remote', 'good', 'none', made.id]);
    await authorizeFigma();
    expect(await put({ kind: 'remote', id: 'remote' })).toMatchObject({ authorizedAs: '<ana>' });
    await put({ kind: 'desktop', id: 'remote' });
    expect(await put({ kind: 'remote', id: 'remote' })).toMatchObject({ authorized: false });
  });

  test('an import gives a pane the skill, a card and the prompt, and ends with one notice', async () => {
    const boardColumns = ['Backlog', 'QA', 'Em andamento'].map((title, order) => aColumn({ id: title, title, order }));
    const { ask, state, panes, store, root, notices, stack } = await aStack({ missions: [aMission()], boardColumns });
    await store.seedBuiltins(`${import.meta.dirname}/../../../resources/skills`);
    const body = {
      url: 'figma.com/design/KEY?node-id=1-2',
      sourceId: 'good',
      destinationPath: ' src/ui ',
      target: { missionId: 'm1' },
    };
    const start = (change = {}) => ask('POST /api/figma/import', { body: { ...body, ...change } });
    const changes = [
      { destinationPath: '../site' },
      { url: 'x.example/design/K' },
      { target: null },
      { sourceId: 'none' },
    ];
    expect((await Promise.all(changes.map(start))).map(({ code }) => code)).toEqual([
      'FORBIDDEN_PATH',
      'INVALID_FIGMA_URL',
      'NO_MISSION',
      'FIGMA_NOT_CONFIGURED',
    ]);
    expect(panes.open.size).toBe(0);

    const { importId, paneId, cardId } = (await start()).data;
    expect(state.get().boardCards).toMatchObject([
      { id: cardId, columnId: 'Em andamento', title: 'Figma: KEY · node 1:2' },
    ]);
    expect(state.get().missions[0]!.figmaSourceIds).toEqual(['good']);
    expect(panes.sent[0]!.prompt).toContain('`figma` (token mode). Call `get_figma_data`');
    expect(readdirSync(`${root}/shop/.evu/skills`)).toEqual(['figma-to-frontend']);
    expect((await ask(`GET /api/figma/imports/${importId}`)).data.import.status).toBe('running');
    for (const status of ['idle', 'error'] as const) state.panes.onPaneEvent({ type: 'status', paneId, status });

    await state.panes.closePane((await start()).data.paneId);
    await ask('GET /api/figma/imports');
    expect(notices.filter((notice) => notice.startsWith('Figma'))).toEqual([
      'Figma: import finished in src/ui.',
      'Figma: import failed in src/ui — The executor pane was closed before the import finished.',
    ]);
    await stack.stop();
    expect(JSON.parse(readFileSync(`${root}/figma-imports.json`, 'utf8'))).toMatchObject([
      { status: 'done' },
      { status: 'failed' },
    ]);
  });
});

test('an import is finished only by the end of its own work', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {}); // there is no skill to attach
  const { ask, state, panes, notices, root } = await aStack({ missions: [aMission()] });
  const rests = (paneId: string) => state.panes.onPaneEvent({ type: 'status', paneId, status: 'idle' });
  panes.send = async (paneId, _prompt, options) => {
    rests(paneId); // what it did before is broken off
    options?.mayBegin?.();
    return 'taken';
  };
  const body = { url: 'figma.com/design/K', sourceId: 'good', destinationPath: 'src', target: { missionId: 'm1' } };
  const start = async (target: object = body.target) =>
    (await ask('POST /api/figma/import', { body: { ...body, target } })).data;
  const statusOf = async (id: string) => (await ask(`GET /api/figma/imports/${id}`)).data.import.status;
  const { importId, paneId } = await start();
  expect(await statusOf(importId)).toBe('running');

  const file = `${root}/figma-imports.json`;
  await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toContain('running'));
  state.panes.findPane(paneId)!.status = 'starting'; // as a restart leaves it
  const restarted = await FigmaImportService.open(state, file);
  expect(restarted.getImport(importId)).toMatchObject({
    status: 'failed',
    summary: expect.stringContaining('could not follow'),
  });

  await state.missions.abortMission('m1');
  rests(paneId);
  expect(await statusOf(importId)).toBe('failed');
  expect(notices.filter((notice) => notice.startsWith('Figma: import finished'))).toEqual([]);

  const brokenOff = await start();
  const later = await start({ paneId: brokenOff.paneId }); // which the abort does not concern
  expect(await statusOf(brokenOff.importId)).toBe('failed');
  rests(later.paneId);
  expect(await statusOf(later.importId)).toBe('done');
});

test('an import does not begin in a mission that was stopped after it was asked for', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {}); // there is no skill to attach
  const { ask, state, panes } = await aStack({ missions: [aMission()], boardColumns: [aColumn()] });
  const body = { url: 'figma.com/design/K', sourceId: 'good', destinationPath: 'src', target: { missionId: 'm1' } };
  const start = () => ask('POST /api/figma/import', { body });
  const begun = vi.fn<() => void>();
  let meanwhile = () => {};
  panes.send = async (_paneId, _prompt, options) => {
    meanwhile();
    if (!options?.mayBegin?.()) return 'busy';
    begun();
    return 'taken';
  };
  const stopped = { status: 409, code: 'SEND_REJECTED', message: expect.stringContaining('stopped') };

  meanwhile = () => state.missions.pauseMission('m1');
  expect(await start()).toMatchObject(stopped);
  expect(begun).not.toHaveBeenCalled();

  const cards = state.get().boardCards.length;
  vi.spyOn(state.panes, 'whenPaneReady').mockImplementationOnce(async () => void state.missions.abortMission('m1'));
  expect(await start()).toMatchObject(stopped);
  expect([begun.mock.calls.length, state.get().boardCards.length]).toEqual([0, cards]);

  meanwhile = () => {};
  expect(await start()).toMatchObject({ status: 200 }); // asked for after the abort
  expect(begun).toHaveBeenCalledOnce();
});

test('a companion starts a skill review, installs what it recommends, and hears each change once', async () => {
  const { ask, hear, state, home } = await aStack();
  publishRepository(home, 'github.com/ana/kit.git', { 'SKILL.md': 'Use sudo.' });
  const { heard, next } = await hear();
  expect(await ask('POST /api/skill-reviews', { body: { stack: { backend: 'go' } } })).toMatchObject({ status: 400 });
  const { mission } = (await ask('POST /api/skill-reviews', { body: { stack: { frontend: ['react'] } } })).data;
  expect(mission).toMatchObject({ status: 'planning', stack: { frontend: ['react'], backend: [] } });
  expect(await ask('POST /api/skill-reviews')).toMatchObject({ status: 409, code: 'SKILL_REVIEW_RUNNING' });

  const offers = ['ana/gone', 'ana/kit'].map((origin) => ({ name: origin, reason: 'Fits', origin }));
  const [gone, kit] = state.skillReview.skillReviewUpsertRecommendations(mission.id, offers);
  const install = (recommendationId: string) =>
    ask(`POST /api/skill-reviews/${mission.id}/install`, { body: { recommendationId } });
  expect(await install(gone!.id)).toMatchObject({ status: 409, code: 'INSTALL_FAILED' });
  expect((await install(kit!.id)).data.recommendation).toMatchObject({ skillId: 'kit', warnings: ['use of sudo'] });
  expect((await ask('GET /api/skills')).data.skills).toMatchObject([{ skillId: 'kit' }]);
  await next('skill-review:update');
  const told = () =>
    heard
      .filter(({ event }) => event === 'skill-review:update')
      .map(({ data }) => data.skillReview.recommendations.map(({ status }: { status: string }) => status).join());
  await expect
    .poll(told)
    .toEqual([
      '',
      'proposed,proposed',
      'installing,proposed',
      'failed,proposed',
      'failed,installing',
      'failed,installed',
    ]);
});
