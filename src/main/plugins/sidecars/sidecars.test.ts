import { expect, onTestFinished, test, vi } from 'vitest';
import { isRunning } from '../../../../test/support/isRunning.ts';
import { aCard, aColumn, aMission, aWorkspace } from '../../state/testing.ts';
import { aPluginStore, manifestOf, stillClock } from '../testing.ts';
import { PluginIntegrationHost } from './host.ts';
import { splitLines } from './lines.ts';
import { decode } from './protocol.ts';
import { afterCrash } from './rules.ts';

/** Runs `script` as the plug-in "a". It can `send` messages and `hear` those of the host. */
const aSidecar = async (script: string, integration: object = {}, settings: object[] = [], boards: object = {}) => {
  const board = {
    workspaces: [aWorkspace()],
    missions: [aMission()],
    boardColumns: [aColumn()],
    boardCards: [aCard({ id: 'c' })],
    ...boards,
  };
  const { state, store, install, root } = aPluginStore(board);
  const integrations = [{ id: 'run', name: 'Run', command: process.execPath, args: ['run.cjs'], ...integration }];
  const preamble = `const send = (message) => console.log(JSON.stringify(message));
    const hear = (listener) => require('readline').createInterface(process.stdin).on('line', (line) => listener(JSON.parse(line)));`;
  await install({ ...manifestOf({ contributes: { integrations, settings } }), 'run.cjs': preamble + script });
  const { after, pass } = stillClock();
  const bridge = { acquire: async () => ({ url: 'bridge', token: 'scoped' }), release: vi.fn<(key: string) => void>() };
  const host = new PluginIntegrationHost({
    plugins: store,
    onPluginEvent: (listener) => state.pluginHost.onPluginEvent(listener),
    boardSnapshots: (missionId) => state.pluginHost.pluginBoardSnapshots(missionId),
    cardNote: (cardId, note, actor) => state.board.boardCardUpdate(cardId, { note }, actor),
    dataRoot: `${root}/data`,
    evuVersion: '1.2.3',
    locale: 'en',
    bridge,
    after,
    push: () => {},
    onEndpointChange: () => {},
  });
  onTestFinished(async () => {
    const stopped = host.stopAll();
    await vi.waitUntil(() => (pass(10_000), host.statuses().every(({ pid }) => pid === null)), 15_000);
    await stopped;
  });
  await host.start();
  const status = () => host.statuses()[0]!;
  return { state, store, host, pass, bridge, status, log: () => status().log.map(({ message }) => message) };
};

test('a sidecar starts once it has its settings, hears what it asked for, and writes on cards', async () => {
  vi.stubEnv('EVU_BRIDGE_TOKEN', 'full');
  const { state, store, host, status, log, bridge } = await aSidecar(
    `hear(({ type, settings, host }) => {
      if (type !== 'hello') return console.log(type);
      const { EVU_BRIDGE_TOKEN = 'none', EVU_PLUGIN_ID, EVU_PLUGIN_SETTINGS } = process.env;
      console.log(settings.key, host.bridge.token, EVU_BRIDGE_TOKEN, EVU_PLUGIN_ID, EVU_PLUGIN_SETTINGS);
      send({ type: 'ready', http: { port: 4321 } });
      send({ type: 'card.note', cardId: 'gone' });
      send({ type: 'card.link', cardId: 'c', url: 'https://x.example' });
    });`,
    { events: ['board.*'], bridge: true, env: { EVU_PLUGIN_ID: 'forged' } },
    [{ key: 'key', label: 'Key', type: 'secret', required: true, default: ' ' }],
  );
  expect(status()).toMatchObject({ state: 'missing_settings', missingSettings: ['key'], pid: null });
  state.pluginHost.setPluginSettings('a', { key: 'k' });
  await host.reconcilePlugin('a');
  state.pluginHost.emitPluginEvent(() => ({
    type: 'mission.renamed',
    mission: state.pluginHost.pluginMissionRefById('m1')!,
  }));
  await expect
    .poll(log)
    .toEqual([
      'k scoped none a {"key":"k"}',
      'ready, http port 4321',
      expect.stringContaining('message card.note failed: '),
      'board.snapshot',
      'board.card_updated',
    ]);
  expect(JSON.stringify(state.get().boardCards[0])).toMatch(/plugin:a.*🔗 link: https:\/\/x.example/);
  expect(host.endpointOf('a', 'run')).toMatchObject({ state: 'running', port: 4321, generation: 1 });

  bridge.release.mockClear();
  store.setEnabled('a', false);
  await host.reconcilePlugin('a');
  expect(log().slice(5)).toEqual(['stopping (reconfigured)', 'shutdown', 'exited (code 0)']);
  expect(host.endpointOf('a', 'run')).toMatchObject({ state: 'disabled', port: null, viewToken: null });
  expect(bridge.release).toHaveBeenCalledWith('a/run');
  await store.remove('a');
  await host.reconcilePlugin('a');
  expect(host.statuses()).toEqual([]);
});

test('one that crashes is started again ever later, then given up with its last words; a restart forgives it', async () => {
  const { host, pass, status, log } = await aSidecar(`process.stderr.write('last words'); process.exitCode = 3;`);
  for (const ms of [1000, 2000, 4000, 8000, 16_000]) await expect.poll(() => pass(ms)).toBe(true);
  await expect.poll(status).toMatchObject({ state: 'error', restarts: 6, lastError: 'exited unexpectedly (code 3)' });
  expect(log().slice(-2)).toEqual(['last words', 'exited unexpectedly (code 3) — 6 exits in 10 min, giving up']);
  expect(await host.restart('a', 'run')).toMatchObject({ state: 'starting', lastError: null });
  await expect.poll(() => pass(1000)).toBe(true);
  expect(afterCrash([1, 2, 3, 4, 500_000], 700_000).delayMs).toBe(2000);
});

test('a missing command is an error at once, and is not tried again', async () => {
  const { status, pass } = await aSidecar('', { command: 'no-such-program' });
  expect(status()).toMatchObject({
    state: 'error',
    lastError: expect.stringContaining('"no-such-program" was not found'),
  });
  expect(pass(1000)).toBe(false);
});

test('a rude one loses events rather than we memory, and is killed with its child', async () => {
  const { state, store, host, pass, status, log } = await aSidecar(
    `process.on('SIGTERM', () => console.log('never'));
    console.log(require('child_process').spawn('/bin/sh', ['-c', 'trap "" TERM; sleep 600']).pid);`,
  );
  await expect.poll(log).toHaveLength(1);
  const pids = [status().pid!, Number(log()[0])];
  pass(10_000);
  expect(status().state).toBe('running');
  const cardIds = ['x'.repeat(2 ** 20)];
  for (let n = 0; n < 20; n++)
    state.pluginHost.emitPluginEvent(() => ({ type: 'board.card_deleted', mission: null, cardIds }));
  expect(log().filter((line) => line.includes('dropping events'))).toHaveLength(1);

  store.setEnabled('a', false);
  const disabled = host.reconcilePlugin('a');
  await expect.poll(() => pass(5000)).toBe(true);
  await expect.poll(log).toContain('never');
  pass(10_000);
  await disabled;
  expect(status().state).toBe('disabled');
  await expect.poll(() => pids.filter(isRunning)).toEqual([]);
});

test('it gets the boards of a whole year, and what happens while it reads them', async () => {
  const ids = Array.from({ length: 30 }, (_, n) => `m${n}`);
  const docs = 'x'.repeat(2 ** 19);
  const { state, log } = await aSidecar(
    `let boards = 0;
    hear(({ type }) => type === 'board.snapshot' ? boards++ : type === 'board.card_deleted' && console.log(boards));`,
    {},
    [],
    {
      missions: ids.map((id) => aMission({ id })),
      boardColumns: ids.map((missionId) => aColumn({ id: missionId, missionId })),
      boardCards: ids.map((id) => aCard({ id, missionId: id, columnId: id, docs })),
    },
  );
  state.pluginHost.emitPluginEvent(() => ({ type: 'board.card_deleted', mission: null, cardIds: ['c'] }));
  await expect.poll(log, { timeout: 15_000 }).toEqual(['30']);
});

test('what a crashed one has started does not outlive it', async () => {
  const { log } = await aSidecar(
    `console.log(require('child_process').spawn('/bin/sleep', ['600']).pid); process.exit(1);`,
  );
  await expect.poll(log).toHaveLength(2);
  await expect.poll(() => isRunning(Number(log()[0]))).toBe(false);
});

test('lines are put together from pieces, and of a long one only the start is kept', () => {
  const lines: string[] = [];
  const take = splitLines((line) => lines.push(line));
  for (const piece of ['a', 'b\r\n\n c\n', ...Array<string>(40).fill('x'.repeat(700_000)), '\nd\ne']) take(piece);
  expect(lines.map((line) => (line.length > 9 ? line.length : line))).toEqual(['ab', 'c', 2 ** 20, 'd']);
});

test.each([
  ['{"type":"ready"}', { port: undefined }],
  ['{"type":"ready","http":{"port":1023}}', { port: null }],
  ['{"type":"ready","http":{"port":"8080"}}', { port: null }],
  ['{"type":"log","level":"debug","message":7}', { level: 'info', message: '7' }],
  ['{"type":"error"}', { level: 'error', message: '' }],
  ['{"type":"dance"}', { level: 'info', message: '{"type":"dance"}' }],
  ['{oops', { level: 'info', message: '{oops' }],
])('%s', (line, message) => expect(decode(line)).toMatchObject(message));
