import { join } from 'node:path';
import { AdapterId } from '@halvek/shared/domain/adapter';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { describe, expect, test, vi } from 'vitest';
import type { PaneDecisions } from '../../decisions/contract.ts';
import { testRepository } from '../../project/testRepository.ts';
import type { MemoryGovernor } from '../../machineMemory/governor.ts';
import type { ToolServices } from '../kit/services.ts';
import type { WaitClock } from '../kit/waitClock.ts';
import { aCard, aCli, aMission, aPane, aSquad, aWorkspace, testTools } from '../kit/testing.ts';
import { paneTools } from './panes.ts';

/** A mission "m1" without a squad, on a machine with these programs. */
const aFleet = (
  fields: Partial<AppSnapshot> = {},
  services: ToolServices = {},
  clis: CliInfo[] | null = null,
  userDefault: AdapterId | null = null,
) => {
  const fleet = testTools(
    paneTools,
    { workspaces: [aWorkspace()], activeWorkspaceId: 'w1', missions: [aMission()], ...fields },
    services,
  );
  fleet.state.getSettings().defaultEngine = 'real';
  vi.spyOn(fleet.state.models, 'clisFresh').mockImplementation(async () => clis);
  vi.spyOn(fleet.state.maestros, 'userDefaultAdapter').mockImplementation(async () => userDefault);
  return fleet;
};

const ALL = AdapterId.options.filter((adapter) => adapter !== 'browser').map((adapter) => aCli({ adapter }));
const withPool = (...modelPool: string[]) => ({ missions: [aMission({ modelPool })] });
const codexBroken = [aCli(), aCli({ adapter: 'codex', needsSetup: true, setupHint: 'run codex login' })];

describe('pane_create', () => {
  test.each<[string, object, Partial<AppSnapshot>, CliInfo[] | null, object]>([
    ['nothing named', {}, {}, null, { adapter: 'claude', model: 'opus' }],
    ['an agent', { agentId: 'pilot' }, {}, ALL, { adapter: 'claude', model: 'fable' }],
    [
      'an agent on another program loses its model',
      { agentId: 'pilot', adapter: 'codex' },
      {},
      ALL,
      { model: 'gpt-6-astra' },
    ],
    [
      'the model that the mission chose for the agent',
      { agentId: 'pilot' },
      { missions: [aMission({ agentModels: { pilot: 'gpt-6-sol' } })] },
      ALL,
      { adapter: 'codex', model: 'gpt-6-sol' },
    ],
    [
      'a pool of another program moves it',
      {},
      withPool('gpt-6-luna', 'gpt-6-astra'),
      ALL,
      { adapter: 'codex', model: 'gpt-6-astra' },
    ],
    ['a pool that lacks the default', {}, withPool('sonnet'), ALL, { adapter: 'claude', model: 'sonnet' }],
    ['a card is not read without decisions', { cardId: 'none' }, {}, null, { ok: true }],
    ['unknown agent', { agentId: 'nobody' }, {}, null, { code: 'UNKNOWN_AGENT' }],
    [
      'agent outside the squad',
      { agentId: 'security' },
      { missions: [aMission({ squadId: 's1' })], customSquads: [aSquad({ id: 's1', agentIds: ['pilot'] })] },
      null,
      { code: 'AGENT_NOT_IN_SQUAD', message: expect.stringContaining('Squad agents: pilot. Retry') },
    ],
    [
      'program not ready',
      { adapter: 'codex' },
      {},
      codexBroken,
      {
        code: 'ADAPTER_UNAVAILABLE',
        message:
          'The "codex" CLI is installed but not ready (run codex login) on this machine. Usable adapters: claude.',
        usableAdapters: ['claude'],
        hint: expect.stringContaining('adapter=claude'),
      },
    ],
    [
      'a model of another program',
      { adapter: 'claude', model: 'gpt-6-sol' },
      {},
      ALL,
      { code: 'MODEL_ADAPTER_MISMATCH' },
    ],
    [
      'a model outside the pool',
      { model: 'opus' },
      withPool('sonnet'),
      ALL,
      { code: 'MODEL_NOT_IN_POOL', message: expect.stringContaining('is outside the model pool') },
    ],
    [
      'a program outside the pool',
      { adapter: 'claude' },
      withPool('gpt-6-sol'),
      ALL,
      { code: 'MODEL_NOT_IN_POOL', message: expect.stringContaining('runs on the "claude" adapter') },
    ],
    [
      'a pool that cannot run here',
      {},
      withPool('gpt-6-sol'),
      codexBroken,
      { code: 'MODEL_NOT_IN_POOL', message: expect.stringContaining('log in to one of them') },
    ],
  ])('%s', async (_case, args, fields, clis, expected) => {
    const { call, snapshot } = aFleet(fields, {}, clis);
    const result = await call('pane_create', args);
    expect(result).toMatchObject(expected);
    expect(snapshot.panes).toHaveLength(result.ok ? 1 : 0);
  });

  test('no pane opens for a mission that was stopped meanwhile', async () => {
    const admit = async () => {
      await fleet.state.missions.abortMission('m1');
      return { admit: true };
    };
    const fleet = aFleet({}, { memoryGovernor: () => ({ admit }) as unknown as MemoryGovernor });
    expect(await fleet.call('pane_create')).toMatchObject({ code: 'NO_MISSION' });
    expect(fleet.snapshot.panes).toEqual([]);
  });

  test("the user's default program is used where the pool allows it", async () => {
    const open = aFleet({}, {}, ALL, 'codex');
    expect(await open.call('pane_create', { agentId: 'pilot' })).toMatchObject({ model: 'gpt-6-astra' });
    const pooled = aFleet(withPool('opus'), {}, ALL, 'codex');
    expect(await pooled.call('pane_create')).toMatchObject({ adapter: 'claude', model: 'opus' });
  });

  test('one answer of the decision engine gives role, program and model', async () => {
    const answer = { refusal: null, candidatesOffered: [], confidence: 0.9, guard: 0.9, latencyMs: 5 };
    const routeModel = vi.fn<PaneDecisions['routeModel']>();
    const decisions: PaneDecisions = {
      enabled: () => true,
      routeAgent: async () => ({
        ...answer,
        agentId: 'reviewer',
        model: { ...answer, model: 'gpt-6-sol', adapter: 'codex', frameAdapter: 'claude', crossProvider: true },
      }),
      routeModel,
      admitPane: async ({ policy }) => ({ ...answer, verdict: policy, outcome: 'admit' }),
    };
    const fleet = aFleet({ boardCards: [aCard()] }, { decisions: () => decisions }, ALL);
    expect(await fleet.call('pane_create', { cardId: 'card1' })).toMatchObject({
      adapter: 'codex',
      model: 'gpt-6-sol',
    });
    expect(fleet.snapshot.panes[0]!.agentId).toBe('reviewer');
    expect(routeModel).not.toHaveBeenCalled();
    expect(await fleet.call('pane_create', { cardId: 'other' })).toMatchObject({ code: 'CARD_NOT_ON_MISSION' });
  });

  test('a host without memory refuses, a broken governor does not', async () => {
    const verdict = {
      admit: false,
      reason: 'Full.',
      suggestion: 'Wait.',
      estimateBytes: 2,
      headroomBytes: 1,
      pressure: 'tight',
    };
    const admit = vi
      .fn<() => Promise<any>>()
      .mockResolvedValueOnce(verdict)
      .mockRejectedValueOnce(new Error('no /proc'));
    const { call } = aFleet({}, { memoryGovernor: () => ({ admit }) as unknown as MemoryGovernor });
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const { admit: _, reason, ...numbers } = verdict;
    expect(await call('pane_create')).toEqual({ ok: false, code: 'INSUFFICIENT_MEMORY', message: reason, ...numbers });
    expect(await call('pane_create')).toMatchObject({ ok: true });
  });

  test("starts in the folder of the mission's branch, wherever that is checked out", async () => {
    const { parent, root: path, git } = testRepository();
    const elsewhere = join(parent, 'elsewhere');
    git('worktree', 'add', '-q', '-b', 'mission/shop', elsewhere);
    const { call } = aFleet({
      workspaces: [aWorkspace({ path })],
      missions: [aMission({ worktree: 'mission/shop' })],
    });
    expect(await call('pane_create')).toMatchObject({ cwd: elsewhere });
    expect(await call('pane_create', { cwd: '' })).toMatchObject({ cwd: elsewhere });
    expect(await call('pane_create', { cwd: 'src' })).toMatchObject({ cwd: join(path, 'src') });
  });

  test('a pane that already asks something says so', async () => {
    const { call, panes } = aFleet();
    panes.pendingPrompt = () => ({ question: 'Trust this folder?', choices: ['Yes', 'No'], kind: 'choice' });
    const asking = { needsAnswer: true, question: 'Trust this folder?', choices: ['Yes', 'No'] };
    expect(await call('pane_create')).toMatchObject(asking);
  });
});

test("a pane gets no prompt while the folder of the mission's branch is gone", async () => {
  const panes = [
    aPane({ id: 'here', missionId: 'm1', cwd: import.meta.dirname }),
    aPane({ id: 'gone', missionId: 'm1', cwd: '/gone' }),
  ];
  const { call } = aFleet({ missions: [aMission({ worktree: 'mission/shop' })], panes });
  expect(await call('pane_send', { paneId: 'here', prompt: 'Go on' })).toMatchObject({ sent: true });
  expect(await call('pane_send', { paneId: 'gone', prompt: 'Go on' })).toMatchObject({ code: 'NO_BRANCH' });
});

test('a maestro reaches its own panes and those of nobody in its workspace', async () => {
  const { call, snapshot } = aFleet({
    missions: [aMission(), aMission({ id: 'm2' })],
    panes: [
      aPane({ id: 'own', missionId: 'm1' }),
      aPane({ id: 'free' }),
      aPane({ id: 'elsewhere', workspaceId: 'w2' }),
      aPane({ id: 'foreign', missionId: 'm2' }),
    ],
  });
  snapshot.panes.push(aPane({ id: 'maestro', missionId: 'm1', engine: 'maestro' })); // a restart would drop it
  const listed = async (missionId: string | null) =>
    (await call('pane_list', {}, { missionId })).panes.map(({ paneId }: { paneId: string }) => paneId);
  expect(await listed('m1')).toEqual(['own', 'free', 'maestro']);
  expect(await listed(null)).toHaveLength(5);
  expect(await call('pane_send', { paneId: 'foreign', prompt: 'x' })).toMatchObject({ code: 'FOREIGN_PANE' });
  expect(await call('pane_send', { paneId: 'maestro', prompt: 'x' })).toMatchObject({ code: 'MAESTRO_PANE' });
  expect(await call('pane_status', { paneId: 'gone' })).toMatchObject({ code: 'NO_PANE' });
});

test.each([{ missionId: 'm1', byPerson: true }, { missionId: null }])(
  "a maestro reads a pane of the user's own (%o), and touches it only with the words that ask for it",
  async (whose) => {
    const { call, panes, state } = aFleet({ panes: [aPane(whose)] });
    expect((await call('pane_list')).panes).toMatchObject([{ owner: 'user' }]);
    expect(await call('pane_status', { paneId: 'p1' })).toMatchObject({ ok: true });
    const refusal = { code: 'USERS_PANE' };
    expect(await call('pane_close', { paneId: 'p1', force: true })).toMatchObject(refusal);
    expect(await call('pane_answer', { paneId: 'p1', choice: 1 })).toMatchObject(refusal);

    const send = { paneId: 'p1', prompt: 'Stop', userAsked: 'tell the agent in pane-811 to stop' };
    expect(await call('pane_send', send)).toMatchObject(refusal);
    state.missions.rememberSaid('m1', 'maestro', 'Shall I tell the agent in pane-811 to stop?');
    expect(await call('pane_send', send)).toMatchObject(refusal);
    expect([...panes.sent, ...panes.closed]).toEqual([]);
    state.missions.rememberSaid('m1', 'user', 'Tell the agent in pane-811 to stop, please.');
    expect(await call('pane_send', send)).toMatchObject({ sent: true });
  },
);

test('who checks is told its role once, with the skill that it names; a developer never', async () => {
  const { call, panes, state } = aFleet({
    panes: ['reviewer', 'security', 'pilot'].map((agentId) => aPane({ id: agentId, missionId: 'm1', agentId })),
  });
  const copy = async (paneId: string, skillId: string) => `/${paneId}/.evu/skills/${skillId}`;
  vi.spyOn(state.workspaces, 'attachSkillToPane').mockImplementation(copy);
  const told: (string | undefined)[] = [];
  panes.send = async (_paneId, _prompt, options) => {
    told.push(options?.background);
    return 'taken';
  };
  for (const paneId of ['reviewer', 'reviewer', 'security', 'pilot']) await call('pane_send', { paneId, prompt: 'x' });
  expect(told).toEqual([
    expect.stringMatching(/^You review diffs(?!.*SKILL)/s),
    undefined,
    expect.stringMatching(
      /^You are the information-security .*skill: \/security\/.evu\/skills\/security-review\/SKILL.md$/s,
    ),
    undefined,
  ]);
});

test("a pane with a full context gets no more work; the user's own, what they have asked for", async () => {
  const own = aPane({ id: 'own', missionId: 'm1', byPerson: true });
  const { call, panes, snapshot, state } = aFleet({ panes: [aPane({ missionId: 'm1' }), own] });
  for (const { metrics } of snapshot.panes) metrics.contextTokens = 120_001;
  const refusal = { code: 'PANE_CONTEXT_EXHAUSTED', contextTokens: 120_001, limit: 120_000 };
  expect(await call('pane_send', { paneId: 'p1', prompt: 'x' })).toMatchObject(refusal);
  expect(panes.sent).toEqual([]);

  const stop = { paneId: 'own', prompt: 'Stop', userAsked: 'tell my agent to stop' };
  state.missions.rememberSaid('m1', 'user', stop.userAsked);
  expect(await call('pane_send', stop)).toMatchObject({ sent: true });
});

test('what a password prompt asks never reaches the maestro, and it cannot answer it', async () => {
  const { call, panes, snapshot } = aFleet({ panes: [aPane({ missionId: 'm1' })] });
  snapshot.panes[0]!.status = 'waiting_for_input';
  panes.prompts.set('p1', { question: '[sudo] password for dev:', choices: [], kind: 'password' });
  panes.send = async () => 'asks';
  const args = { paneId: 'p1', prompt: 'x', text: 'secret' };
  const results = [await call('pane_wait', args), await call('pane_status', args), await call('pane_send', args)];
  expect(results).toMatchObject([{ needsAnswer: true }, { needsAnswer: true }, { code: 'PANE_WAITING' }]);
  expect(JSON.stringify(results)).not.toContain('password for dev');
  expect(await call('pane_answer', args)).toMatchObject({ code: 'PASSWORD_PROMPT' });
  // Told once, it waits for the person.
  expect(await call('pane_wait', { paneId: 'p1', timeoutMs: 1 })).toMatchObject({ code: 'TIMEOUT' });
});

test('a prompt that an agent did not take says why, and a paused mission sends none', async () => {
  const { call, panes, snapshot } = aFleet({ panes: [aPane({ missionId: 'm1' })] });
  Object.assign(panes, { send: async () => 'takenBack', whyRefused: () => 'its program has ended' });
  const send = () => call('pane_send', { paneId: 'p1', prompt: 'x' });
  expect(await send()).toMatchObject({ code: 'PANE_BUSY', message: expect.stringContaining('its program has ended') });
  snapshot.missions[0]!.status = 'paused';
  expect(await send()).toMatchObject({ code: 'MISSION_PAUSED' });
});

test('a choice that the question does not offer leaves it open, and the maestro learns what there is', async () => {
  const { call, panes } = aFleet({ panes: [aPane({ missionId: 'm1' })] });
  panes.prompts.set('p1', { question: 'Proceed?', choices: ['Yes', 'No'], kind: 'choice' });
  await call('pane_status', { paneId: 'p1' });
  expect(await call('pane_answer', { paneId: 'p1', choice: 7 })).toMatchObject({
    message: expect.stringContaining('2'),
  });
  panes.answer = async () => 'ignored';
  const stillAsks = { code: 'PANE_WAITING', needsAnswer: true, question: 'Proceed?' };
  expect(await call('pane_answer', { paneId: 'p1', choice: 1 })).toMatchObject(stillAsks);
  panes.prompts.clear();
  panes.answer = async () => 'refused';
  expect(await call('pane_answer', { paneId: 'p1', choice: 1 })).toMatchObject({ code: 'NOT_WAITING' });
});

test('an answer to a question that the person has answered meanwhile is not taken for one to the next', async () => {
  const { call, panes, snapshot, state } = aFleet({ panes: [aPane({ missionId: 'm1' })] });
  const answers: unknown[] = [];
  panes.answer = async (...answer) => {
    answers.push(answer);
    return 'taken';
  };
  snapshot.panes[0]!.status = 'waiting_for_input';
  for (const tool of ['pane_wait', 'pane_wait_any', 'pane_read']) {
    panes.prompts.set('p1', { question: 'Which database?', choices: ['SQLite', 'Postgres'], kind: 'choice' });
    await call(tool, { paneId: 'p1', settleMs: 0 });
    panes.prompts.set('p1', { question: 'Drop the old tables?', choices: ['Yes', 'No'], kind: 'choice' });
    const asksAnew = { code: 'PANE_WAITING', question: 'Drop the old tables?', choices: ['Yes', 'No'] };
    expect(await call('pane_answer', { paneId: 'p1', choice: 1 })).toMatchObject(asksAnew);
    expect(answers.splice(0)).toEqual([]);
    expect(await call('pane_answer', { paneId: 'p1', choice: 2 })).toMatchObject({ ok: true });
    expect(answers.splice(0)).toEqual([['p1', 2, null]]);
  }
  // While the mission waits for the person, a wait can end without a word of the question.
  state.missions.userAsked('m1', 'Shall I close the mission?', { closes: true });
  panes.prompts.set('p1', { question: 'Delete the backups?', choices: ['Yes', 'No'], kind: 'choice' });
  expect(await call('pane_wait_any', { timeoutMs: 1 })).toMatchObject({ ready: [] });
  expect(await call('pane_answer', { paneId: 'p1', choice: 1 })).toMatchObject({ question: 'Delete the backups?' });
  // A new maestro knows of questions by what the one before it has written.
  state.maestros.news.begin('m1');
  expect(await call('pane_answer', { paneId: 'p1', choice: 1 })).toMatchObject({ code: 'PANE_WAITING' });
  expect(answers).toEqual([]);
});

test('waiting ends when the pane is idle, when time is up, and when nobody waits any more', async () => {
  const time = { now: 0, onSleep: () => {} };
  const clock: WaitClock = {
    now: () => time.now,
    async sleep(ms) {
      time.now += ms;
      time.onSleep();
    },
  };
  const { call, snapshot, state } = testTools((kit) => paneTools(kit, clock), {
    missions: [aMission()],
    panes: [aPane({ missionId: 'm1' })],
  });
  const [pane] = snapshot.panes;
  pane!.status = 'thinking';
  expect(await call('pane_wait', { paneId: 'p1', timeoutMs: 1000 })).toMatchObject({ code: 'TIMEOUT' });
  expect(time.now).toBe(1000);

  const caller = new AbortController();
  time.onSleep = () => caller.abort();
  await call('pane_wait', { paneId: 'p1' }, { missionId: 'm1', signal: caller.signal });
  expect(time.now).toBe(1600);

  state.inbox.inboxPush({ missionId: 'm1', paneId: 'p1', status: 'done', summary: 'Built' });
  time.onSleep = () => void (pane!.status = 'error');
  const ended = { ok: true, status: 'error', usd: 0 };
  expect(await call('pane_wait', { paneId: 'p1' })).toMatchObject({ ...ended, reports: [{ summary: 'Built' }] });
  expect(await call('pane_wait', { paneId: 'p1' })).toEqual({ ...ended, reports: [] });
});

test('a working pane is closed only by force, and none while the user writes to its agent', async () => {
  const { call, panes, state } = aFleet({ panes: [aPane({ missionId: 'm1', status: 'starting' })] });
  expect(await call('pane_close', { paneId: 'p1' })).toMatchObject({ code: 'PANE_BUSY' });
  state.panes.noteDraft('p1', true);
  expect(await call('pane_close', { paneId: 'p1', force: true })).toMatchObject({ code: 'UNSAVED_TEXT' });
  state.panes.noteDraft('p1', false);
  expect(await call('pane_close', { paneId: 'p1', force: true })).toEqual({ ok: true, closed: true });
  expect(panes.closed).toEqual(['p1']);
});

test('the last written lines of a pane, without colours', async () => {
  const { call, panes } = aFleet({ panes: [aPane({ missionId: 'm1' })] });
  panes.scrollback = () => 'one\r\n\u001b[32mtwo\u001b[0m\r\n\u001b]0;title\u0007three\r\n  \r\n\r\n';
  expect(await call('pane_read', { paneId: 'p1', lines: 2 })).toEqual({ ok: true, output: 'two\nthree' });
});

test('an answer of which the terminal shows only the end is given whole, up to the lines that were asked for', async () => {
  const { call, panes } = aFleet({ panes: [aPane({ missionId: 'm1' })] });
  panes.scrollback = () => '• `two`\n│ three │\n› ';
  panes.lastAnswer = async () => 'one\n\ntwo\nthree';
  const read = (lines: number) => call('pane_read', { paneId: 'p1', lines });
  expect(await read(3)).toMatchObject({ answer: 'one\ntwo\nthree' });
  expect((await read(2)).answer).toMatch(/^\[1 earlier lines are left out.*\]\ntwo\nthree$/);
  panes.lastAnswer = async () => 'two\nthree';
  expect(await read(3)).not.toHaveProperty('answer');
});
