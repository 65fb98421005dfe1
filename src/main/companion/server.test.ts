import { once } from 'node:events';
import { connect } from 'node:net';
import { InstalledPlugin } from '@halvek/shared/domain/plugin';
import { expect, test, vi } from 'vitest';
import { aCard, aMission, aPane, aTask, aWorkspace } from '../state/testing.ts';
import { parseOrigins } from './access.ts';
import { MAX_WAITING_BYTES } from './events.ts';
import { routeTable } from './http.ts';
import { testBridge, TOKEN } from './testing.ts';

const CALLBACK = 'GET /api/integrations/figma/auth/callback';

test('only the right token, from an allowed origin, gets an answer', async () => {
  const { ask, request } = await testBridge({}, { origins: ' https://studio.example// ,' });
  const from = (origin: string) => ({ headers: { origin } });
  for (const [route, asking, status] of [
    ['GET /api/health', {}, 200],
    ['GET /api/health', { token: '' }, 401],
    [`GET /api/health?token=${TOKEN}`, { token: '' }, 200],
    [`GET /api/health?token=${TOKEN}`, { token: 'full-tokeN' }, 401],
    [`GET /api/health?token=${TOKEN}`, { headers: { authorization: 'bearer wrong' } }, 200],
    ['GET /api/health', from('http://localhost:3000'), 403],
    ['OPTIONS /api/health', from('http://localhost:3000'), 403],
    ['OPTIONS /api/health', { token: '' }, 204],
    [CALLBACK, { token: '' }, 404], // let through, but nobody serves it here
    ['GET /api/missions/%E0%A4%A', {}, 400],
  ] as const) {
    expect([route, asking, (await request(route, asking)).status]).toEqual([route, asking, status]);
  }
  const { headers } = await request('GET /api/nothing', from('https://studio.example'));
  expect(headers.get('access-control-allow-origin')).toBe('https://studio.example');
  expect(await ask('PUT /api/health')).toMatchObject({ ok: false, message: 'No route for PUT /api/health.' });
  expect(parseOrigins(' , / ')).toEqual(['http://localhost:3000', 'http://127.0.0.1:3000']);
});

test('the routes of another capability come first, and its failures become replies', async () => {
  const { ask, bridge } = await testBridge(
    {},
    {
      extension: async ({ bridgePort }) => ({
        routes: [routeTable({ [CALLBACK]: bridgePort, 'GET /api/health': () => Promise.reject(new Error('Broken')) })],
        stop: () => {},
      }),
    },
  );
  expect((await ask(CALLBACK, { token: '' })).data).toBe(bridge.port);
  expect(await ask('GET /api/health')).toEqual({ status: 500, ok: false, code: 'INTERNAL', message: 'Broken' });
});

test("a plug-in's token reaches the missions, hears their events alone, and ends with its stream", async () => {
  const { ask, hear, bridge, state, chat } = await testBridge({ missions: [aMission()], tasks: [aTask()] });
  const token = bridge.issueToken('notes');
  for (const route of ['GET /api/snapshot', 'GET /api/panes', 'GET /api/missions/m1/../../snapshot', CALLBACK]) {
    expect((await ask(route, { token })).code).toBe('FORBIDDEN');
  }
  expect((await ask('GET /api/missions/m1', { token })).data.tasks).toHaveLength(1);

  const { heard, next, ended } = await hear(token);
  state.notify('Of the whole app', 'info');
  state.workspaces.pushWorkspaces();
  state.missions.renameMission('m1', 'Shop');
  chat.appendMaestroSay('m1', 'Hello');
  await next('mission:message');
  expect(heard.map(({ event }) => event)).toEqual(['hello', 'mission:update', 'mission:message']);
  expect(heard[0]!.data.scope).toBe('plugin');
  const audit = async (as: string) => JSON.stringify(await ask('GET /api/missions/m1/audit', { token: as }));
  expect(await audit(TOKEN)).toContain('Of the whole app');
  expect(await audit(token)).not.toContain('Of the whole app');

  const second = bridge.issueToken('notes');
  await ended;
  expect((await ask('GET /api/health', { token })).status).toBe(401);
  expect((await ask('GET /api/health', { token: second })).status).toBe(200);
});

test('no secret is in a reply or an event, and the state keeps them all', async () => {
  const workspace = aWorkspace({
    figmaSources: [{ id: 'f', name: 'F', mode: 'token', personalAccessToken: 'SECRET', fileUrls: [], notes: '' }],
  });
  const plugin = InstalledPlugin.parse({
    pluginId: 'notes',
    manifest: { id: 'notes', name: 'Notes', version: '1.0.0', contributes: {} },
    installPath: '/plugins/notes',
    origin: { kind: 'folder', value: '/notes' },
    enabled: true,
    installedAt: '2026-01-01T00:00:00.000Z',
    warnings: [],
    settings: { apiKey: 'SECRET' },
  });
  const { ask, hear, state, snapshot, broadcast } = await testBridge({ workspaces: [workspace], plugins: [plugin] });
  Object.assign(snapshot.settings, { groqApiKey: 'SECRET', openaiApiKey: 'SECRET', geminiApiKey: 'SECRET' });
  const { heard, next } = await hear();
  const connection = { id: 'c', name: 'C', notes: '' };
  const vercel = {
    authMode: 'token',
    accessToken: 'SECRET',
    teamId: null,
    projectId: null,
    projectName: null,
  } as const;
  state.workspaces.connectVercel('w1', { ...connection, ...vercel });
  const supabase = { authMode: 'pat', personalAccessToken: 'SECRET', organizationId: null, projectRef: null } as const;
  state.workspaces.connectSupabase('w1', { ...connection, ...supabase });
  broadcast('state:patch', snapshot);
  broadcast('remote:changed', { pairing: { qrSvg: 'SECRET' } } as never);
  state.notify('The last', 'info');
  await next('user:notify');

  const { data } = await ask('GET /api/snapshot');
  expect(JSON.stringify([data, heard])).not.toContain('SECRET');
  expect(data.workspaces[0].vercelConnections).toMatchObject([{ accessToken: '', hasToken: true }]);
  expect(JSON.stringify(snapshot).match(/SECRET/g)).toHaveLength(7);
});

test('evidence is announced by its address, never by its place on the disk', async () => {
  const { hear, broadcast } = await testBridge({ boardCards: [aCard()] });
  const { next } = await hear();
  const attachment = { id: 'a/1', title: 'Shot', mimeType: 'image/png', addedBy: 'qa', at: 5 };
  broadcast('board:evidence', { cardId: 'c', missionId: 'm1', attachment: { ...attachment, path: '/x' }, size: 9 });
  expect(await next('evidence:added')).toEqual({
    cardId: 'c',
    attachment: { ...attachment, size: 9, url: '/api/attachments/c/a%2F1' },
  });
});

test('a prompt reaches a pane; a body that is none does not', async () => {
  const { ask, panes } = await testBridge({ panes: [aPane()] });
  const send = (body: unknown, paneId = 'p1') => ask(`POST /api/panes/${paneId}/send`, { body });
  for (const body of ['', 'null', '[]', { prompt: '' }]) expect((await send(body)).code).toBe('BAD_REQUEST');
  expect((await send('{')).code).toBe('BAD_JSON');
  expect((await send({ prompt: 'Go' }, 'p2')).message).toBe('Pane "p2" does not exist.');
  expect((await send({ prompt: 'Go' })).data).toEqual({ ok: true });
  expect(panes.sent).toEqual([{ paneId: 'p1', prompt: 'Go', byPerson: true }]);
  panes.send = async () => 'asks';
  expect(await send({ prompt: 'Go' })).toMatchObject({ status: 409, code: 'SEND_REJECTED' });
});

const rawRequest = (port: number, head: string) => {
  const socket = connect(port, '127.0.0.1').on('error', () => {});
  socket.write(`${head}\r\nHost: localhost\r\nAuthorization: Bearer ${TOKEN}\r\n\r\n`);
  return socket;
};

test('a body beyond the cap is refused before its end, and the connection closed', async () => {
  const { bridge } = await testBridge();
  const socket = rawRequest(bridge.port, 'POST /api/missions HTTP/1.1\r\nContent-Length: 99999999');
  socket.write(Buffer.alloc(262_145));
  expect(Buffer.concat(await socket.toArray()).toString()).toContain('Request body exceeds 262144 bytes.');
});

test('a reader that has stopped is dropped, while another gets everything', async () => {
  const { bridge, broadcast, hear } = await testBridge();
  const stalled = rawRequest(bridge.port, 'GET /api/events HTTP/1.1');
  await once(stalled, 'readable');
  const { heard } = await hear();
  const chunk = 'x'.repeat(2 ** 18);
  const count = (2 * MAX_WAITING_BYTES) / chunk.length;
  for (let sent = 1; sent <= count; sent++) {
    broadcast('pane:event', { type: 'data', paneId: 'p1', chunk });
    if (sent % 32 === 0) await vi.waitUntil(() => heard.length > sent, 30_000);
  }
  await once(stalled.resume(), 'close');
  expect(stalled.bytesRead).toBeLessThan(MAX_WAITING_BYTES);
});

test('it stops in spite of an open stream and a half-sent upload', async () => {
  const { bridge, hear, request } = await testBridge();
  rawRequest(bridge.port, 'POST /api/attachments HTTP/1.1\r\nContent-Length: 99').write('{"name');
  const { ended } = await hear();
  await Promise.all([bridge.stop(), ended]);
  await expect(request('GET /api/health')).rejects.toThrow('fetch failed');
});
