import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { modelsForAdapter } from '@halvek/shared/domain/modelCatalog';
import { expect, onTestFinished, test } from 'vitest';
import { aCli, aMission, aPane, aSquad, aTask } from '../../state/testing.ts';
import { testBridge } from '../testing.ts';

const studio = async (fields: Parameters<typeof testBridge>[0] = {}) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-studio-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const bridge = await testBridge({ activeWorkspaceId: 'w1', ...fields }, { folders: { attachments: folder } });
  return { ...bridge, folder, post: (route: string, body: unknown) => bridge.ask(`POST /api/${route}`, { body }) };
};
const [first, second] = modelsForAdapter('claude').map(({ id }) => id) as [string, string];
const ofCodex = modelsForAdapter('codex')[0]!.id;

test('a project is opened, and a mission started in it with a file of any name', async () => {
  const { post, request, folder, repo } = await studio();
  const { workspace } = (await post('workspaces', { path: folder, name: ' Shop ' })).data;
  expect((await post('workspaces', { path: `${folder}/` })).data.workspace).toEqual({ ...workspace, name: 'Shop' });
  for (const path of [import.meta.filename, '.']) expect((await post('workspaces', { path })).status).toBe(400);

  const { attachment } = (await post('attachments', { name: 'tela — 1.x', mime: 'a/b\r\nX: y', data: 'aGk=' })).data;
  const file = await request(`GET /api/attachments/${attachment.id}`);
  expect(await file.text()).toBe('hi');
  expect(file.headers.get('content-type')).toBe('application/octet-stream');
  expect(file.headers.get('content-disposition')).toBe(
    `inline; filename="tela _ 1.x"; filename*=UTF-8''tela%20%E2%80%94%201.x`,
  );

  const { data } = await post('missions', {
    brief: 'Build it',
    attachmentIds: [attachment.id],
    modelPool: [first, first],
    agentModels: { pilot: ofCodex },
  });
  expect(data.mission).toMatchObject({
    workspaceId: workspace.id,
    status: 'planning',
    mode: 'free',
    modelPool: [first],
    attachments: [{ name: 'tela — 1.x' }],
  });
  expect(repo.stored.missions).toMatchObject([{ id: data.mission.id, status: 'planning' }]); // a kill now costs nothing
});

test.each([
  [{ brief: ' ', mode: 'x' }, '"brief" is required and must not be empty.'],
  [{ maestro: 'x' }, '"maestro" must be one of claude-code, evu-agent, codex, gemini, cursor, grok, mock.'],
  [{ attachmentIds: [''] }, '"attachmentIds" must be an array of non-empty strings.'],
  [{ stack: { backend: [1] } }, '"stack" must be {backend?, frontend?, mobile?, infra?, other?: string[]}.'],
  [{ agentModels: [] }, '"agentModels" must be an object mapping agent ids to model ids.'],
  [{ workspaceId: 'w2' }, 'Workspace "w2" does not exist.'],
  [{ squadId: 's2' }, 'Squad "s2" does not exist.'],
  [{ modelPool: ['a'], agentModels: { pilot: 'b', qa: 'a' } }, 'Unknown model id(s): a, b. See'],
  [{ agentModels: { nobody: first } }, 'references unknown agent "nobody"'],
  [{ squadId: 's1', agentModels: { security: first } }, 'which is not part of squad "s1"'],
  [{ squadId: 's1', agentModels: { pilot: second } }, `is outside the model pool (${first}).`],
  [{ figmaSourceIds: ['f'] }, 'Figma source "f" does not exist in this workspace.'],
  [{ attachmentIds: ['a'] }, 'Attachment "a" does not exist'],
])('no mission is made of %j', async (fields, message) => {
  const { post, snapshot } = await studio({ customSquads: [aSquad({ modelPool: [first] })] });
  expect((await post('missions', { brief: 'Build it', ...fields })).message).toContain(message);
  expect(snapshot.missions).toEqual([]);
});

test('a mission that fails to start says why, and stays', async () => {
  const { post, snapshot } = await studio();
  const reply = await post('missions', { brief: 'Build it', maestro: 'grok', squadId: 'app-factory' });
  expect(reply).toMatchObject({ status: 409, code: 'MISSION_START_FAILED', message: snapshot.missions[0]!.summary });
  expect(snapshot.missions).toMatchObject([{ maestro: 'grok', mode: 'squad' }]);
});

test('the catalogue tells which maestros can run', async () => {
  const { ask, state } = await studio();
  state.models.clisFresh = async () => [aCli({ adapter: 'evu' }), aCli({ adapter: 'codex', needsSetup: true })];
  const { maestros } = (await ask('GET /api/catalog')).data as { maestros: { id: string; available: boolean }[] };
  expect(maestros.filter(({ available }) => available).map(({ id }) => id)).toEqual(['evu-agent', 'mock']);
});

test('a mission is talked to and steered, and no two of its lines share a time', async () => {
  const tasks = ['a', 'b', 'c'].map((id) => aTask({ id }));
  const { post, ask, state } = await studio({ missions: [aMission({ startedAt: Date.now() + 60_000 })], tasks });
  await state.missions.startMission('m1');
  expect((await post('missions/m1/messages', { text: ' ' })).status).toBe(400);
  expect((await post('missions/m1/messages', { text: 'Hurry' })).data.message.text).toBe('Hurry');
  const steps = [];
  for (const action of ['resume', 'pause', 'pause', 'resume', 'abort', 'abort', 'close']) {
    const { data, message } = await post('missions/m1/control', { action });
    steps.push(message ?? data.mission.status);
  }
  expect(steps).toEqual([
    'Cannot resume a mission that is "planning".',
    'paused',
    'Cannot pause a mission that is "paused".',
    'running',
    'aborted',
    'Cannot abort a mission that is already "aborted".',
    'Cannot close a mission that is "aborted".',
  ]);
  const { messages } = (await ask('GET /api/missions/m1/messages')).data;
  const { data } = await ask(`GET /api/missions/m1/messages?since=${messages[0].at}`);
  expect(data.messages[0]).toEqual(messages[1]);
  expect(new Set(messages.map(({ at }: { at: number }) => at)).size).toBe(messages.length);
});

test("an inspector's change reaches an agent, but never a shell", async () => {
  const { post, panes, snapshot } = await studio({ panes: [aPane(), aPane({ id: 'sh', adapter: 'shell' })] });
  snapshot.settings.locale = 'en';
  const element = { selector: '#buy', tagName: 'a', text: 'Buy\x1b[201~\r' };
  const changes = { style: { color: 'red', fontSize: '14px' } };
  expect((await post('panes/sh/inspector', { element, changes })).code).toBe('SEND_REJECTED');
  expect((await post('panes/p1/inspector', { element, changes: {} })).message).toBe(
    '"changes" must include at least "text" or "style"',
  );
  await post('panes/p1/inspector', { element, changes });
  expect(panes.sent.map(({ prompt }) => prompt.split('\n').slice(2, -2))).toEqual([
    [
      'Element: a',
      'Selector: #buy',
      'Current text: Buy[201~',
      '',
      'Requested changes:',
      '- Style: fontSize: 14px, color: red',
    ],
  ]);
});
