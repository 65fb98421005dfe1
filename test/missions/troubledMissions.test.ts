import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { createInterface } from 'node:readline';
import { expect, test } from 'vitest';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { isRunning } from '../support/isRunning.ts';
import { prepareShop, type Services, startServices } from '../support/services.ts';

/** One card, and a developer who works on it. */
const dispatch: Step[] = [
  {
    mcp: 'mission_plan_set',
    args: { missionId: '$mission', tasks: [{ title: 'Build the page' }] },
    save: { task: 'tasks.0.taskId' },
  },
  {
    mcp: 'board_columns_set',
    args: { missionId: '$mission', columns: ['Backlog', 'In development', 'Done'] },
    save: { backlog: 'columns.0.columnId' },
  },
  {
    mcp: 'board_card_create',
    args: { missionId: '$mission', columnId: '$backlog', type: 'task', title: 'Page' },
    save: { card: 'cardId' },
  },
  { mcp: 'pane_create', args: { agentId: 'pilot', cardId: '$card' }, save: { P: 'paneId' } },
  { mcp: 'board_card_update', args: { cardId: '$card', assigneePaneId: '$P' } },
  { mcp: 'mission_task_update', args: { taskId: '$task', status: 'running', paneId: '$P' } },
  { mcp: 'pane_send', args: { paneId: '$P', prompt: 'Build the page.' } },
];

const maestroStarts = (app: Services) =>
  app.entries().filter(({ event, args }) => event === 'start' && (args![0] === '-p' || args![0] === 'exec'));
const messages = (app: Services) => app.entries().flatMap(({ event, text }) => (event === 'prompt' ? [text!] : []));

test('a maestro that is killed from outside is replaced, and its developer works on', async () => {
  const app = await startServices(prepareShop());
  const { id } = await app.createMission({
    maestro: [
      [...dispatch, { mcp: 'pane_wait_any', args: { paneIds: ['$P'] } }],
      [
        { mark: 'replaced' },
        {
          mcp: 'pane_wait_any',
          args: { paneIds: ['$P'], settleMs: 0 },
          expect: { reports: [{ status: 'done', summary: 'Built' }] },
        },
        { say: 'It goes on.' },
      ],
    ],
    pilot: [
      [{ await: 'replaced' }, { mcp: 'agent_report', args: { status: 'done', summary: 'Built', cardId: '$card' } }],
    ],
  });
  await app.ask('mission:start', { missionId: id });
  await app.until(() => app.screen(id).includes('wait for the panes'));
  const developer = app.entries().find(({ args }) => args?.includes('fable'))!;

  const kill = () => process.kill(maestroStarts(app).at(-1)!.pid!, 'SIGKILL');
  kill();
  await app.until(() => app.screen(id).includes('It goes on.'));
  expect(app.notices).toEqual([
    "The maestro's process was ended from outside (code 137). Resuming the mission automatically.",
  ]);
  const [pane, card, task] = [app.pane('pane-812')!, app.state.get().boardCards[0]!, app.state.get().tasks[0]!];
  const told = messages(app).at(-1)!;
  expect(told).toContain(
    'only the previous MAESTRO process was killed from outside (signal, exit code 137); the app restarted you',
  );
  expect(told).toContain(
    `● pane ${pane.id} — pane-812 (claude, thinking) — task ${task.id} "Build the page" [running] — card ${card.id} "Page"`,
  );
  expect(task.status).toBe('running');
  expect(isRunning(developer.pid!)).toBe(true);
  expect(app.entries().filter(({ args }) => args?.includes('fable'))).toHaveLength(1);

  for (const starts of [2, 3, 4]) {
    await app.until(() => messages(app).length === starts + 1 && app.state.maestros.liveMaestro(id));
    expect(maestroStarts(app)).toHaveLength(starts);
    kill();
  }
  await app.until(() => app.mission(id).status === 'failed' && app.mission(id).finishedAt);
  expect(app.mission(id).summary).toBe('Maestro exited without finishing the mission (exit code 137).');
  await app.stopClean();
});

test('no card reaches the reviewer or the end before security has passed it', async () => {
  const app = await startServices(prepareShop(), { maestroVoiceEnabled: true });
  const verdict = { status: 'passed', summary: 'No findings' };
  const { id } = await app.createMission(
    {
      maestro: [
        [
          {
            mcp: 'board_columns_set',
            args: {
              missionId: '$mission',
              columns: [
                'In development',
                'Waiting for Security',
                'Security review',
                'Waiting for QA',
                'In test',
                'Done',
              ],
            },
            save: {
              dev: 'columns.0.columnId',
              audit: 'columns.1.columnId',
              waiting: 'columns.3.columnId',
              done: 'columns.5.columnId',
            },
          },
          { mcp: 'pane_create', args: { agentId: 'pilot' }, save: { P: 'paneId' } },
          { mcp: 'pane_create', args: { agentId: 'reviewer' }, save: { R: 'paneId' } },
          { mcp: 'pane_create', args: { agentId: 'security', model: 'sonnet' }, save: { S: 'paneId' } },
          {
            mcp: 'board_card_create',
            args: { missionId: '$mission', columnId: '$dev', type: 'task', title: 'Page', assigneePaneId: '$P' },
            save: { card: 'cardId' },
          },
          { mcp: 'pane_send', args: { paneId: '$P', prompt: 'Build the page.' } },
          { await: 'delivered' },
          { mcp: 'pane_send', args: { paneId: '$S', prompt: 'Audit the page.' } },
          { await: 'audited' },
          {
            mcp: 'board_card_create',
            args: { missionId: '$mission', columnId: '$dev', type: 'task', title: 'Other' },
            save: { other: 'cardId' },
          },
          {
            mcp: 'board_card_move',
            args: { cardId: '$other', columnId: '$done' },
            expect: { columnId: '$audit', assigneePaneId: '$S' },
          },
          { mcp: 'board_card_move', args: { cardId: '$card', columnId: '$done' }, expect: { columnId: '$done' } },
          { say: 'All is safe.' },
        ],
      ],
      pilot: [
        [
          {
            mcp: 'board_card_update',
            args: { cardId: '$card', securityGate: verdict },
            expect: { ok: false, code: 'SECURITY_GATE_FORBIDDEN' },
          },
          {
            mcp: 'board_card_move',
            args: { cardId: '$card', columnId: '$waiting' },
            expect: {
              columnId: '$audit',
              handoff: { role: 'sec_wait', assigneePaneId: '$S', previousAssigneePaneId: '$P' },
              warning: { $match: '^SECURITY_GATE_REQUIRED' },
            },
          },
          { mark: 'delivered' },
        ],
      ],
      claude: [
        [
          { mcp: 'board_card_update', args: { cardId: '$card', securityGate: verdict } },
          {
            mcp: 'board_card_move',
            args: { cardId: '$card', columnId: '$waiting' },
            expect: {
              columnId: '$waiting',
              handoff: { role: 'qa_wait', assigneePaneId: '$R', previousAssigneePaneId: '$P' },
              warning: null,
            },
          },
          { mark: 'audited' },
        ],
      ],
    },
    { squadId: 'saas-10k' },
  );
  await app.ask('mission:start', { missionId: id });
  await app.until(() => app.screen(id).includes('All is safe.'));
  expect(app.spoken.filter((text) => /done/i.test(text))).toEqual(["The card 'Page' is done."]);
  await app.stopClean();
});

test('a mission stops at its budget, and goes on when that is raised', async () => {
  const app = await startServices(prepareShop());
  const { id } = await app.createMission(
    {
      maestro: [[...dispatch, { await: 'spent' }, { usage: [10_000, 320] }, { hang: true }], [{ say: 'On we go.' }]],
      pilot: [[{ usage: [300, 250] }, { mark: 'spent' }, { hang: true }]],
    },
    { maxUsd: 0.02 },
  );
  await app.ask('mission:start', { missionId: id });
  await app.until(() => app.mission(id).status === 'aborted');
  expect(app.mission(id)).toMatchObject({ summary: 'orçamento excedido', abortedByBudget: true });
  const pane = await app.until(() =>
    app.state.get().panes.find(({ model, status }) => model === 'fable' && status === 'idle'),
  );
  await app.until(() => app.state.panes.scrollback(pane.id).includes('Interrupted'));

  await app.ask('mission:setBudget', { missionId: id, maxUsd: 5 });
  await app.until(() => app.screen(id).includes('On we go.'));
  expect(messages(app).at(-1)).toContain('it hit its cost budget; the user just raised the cap');
  expect(app.mission(id)).toMatchObject({ status: 'running', abortedByBudget: false });
  expect(app.pane(pane.label)).toBe(pane);
  await app.stopClean();
});

test('a developer who knows its own relay can speak for nobody else', async () => {
  const app = await startServices(prepareShop());
  const { id } = await app.createMission({
    maestro: [[...dispatch, { say: 'Off it goes.' }]],
    pilot: [[{ hang: true }]],
  });
  await app.ask('mission:start', { missionId: id });
  await app.until(() => app.screen(id).includes('Off it goes.'));

  const { args = [] } = app.entries().find(({ args: flags }) => flags?.includes('fable'))!;
  const { mcpServers } = JSON.parse(readFileSync(args[args.indexOf('--mcp-config') + 1]!, 'utf8'));
  const relay: string[] = mcpServers['evu-board'].args;
  const valueOf = (flag: string) => relay[relay.indexOf(flag) + 1]!;
  const socket = connect(valueOf('--socket'));
  const answers = createInterface(socket);
  const answerTo = async (identity: object) => {
    socket.write(`${JSON.stringify({ id: 1, method: 'listTools', token: valueOf('--token'), ...identity })}\n`);
    return JSON.parse((await once(answers, 'line'))[0]);
  };
  expect(await answerTo({ paneId: valueOf('--pane') })).toMatchObject({ ok: true });
  for (const identity of [{ missionId: id }, { botId: 'bot', server: 'evu-web' }, { halvek: true }, {}]) {
    expect(await answerTo(identity)).toMatchObject({ ok: false, code: 'UNAUTHORIZED' });
  }
  socket.destroy();
  await app.stopClean();
});

test('a maestro with one process for each turn rests while nothing happens', async () => {
  const app = await startServices(prepareShop(['claude', 'codex']), { maestro: 'codex' });
  const { id } = await app.createMission({
    maestro: [
      [
        { mcp: 'pane_create', args: { agentId: 'pilot' } },
        { mcp: 'ask_user', args: { question: 'Close the mission?', closeMission: true } },
      ],
      [
        {
          mcp: 'board_columns_set',
          args: { missionId: '$mission', columns: ['Backlog', 'Done'] },
          save: { backlog: 'columns.0.columnId' },
        },
        {
          mcp: 'board_card_create',
          args: { missionId: '$mission', columnId: '$backlog', type: 'task', title: 'Page' },
        },
      ],
    ],
  });
  expect(app.mission(id).maestro).toBe('codex');
  await app.ask('mission:start', { missionId: id });
  await app.until(() => app.screen(id).includes('? Close the mission?'));
  expect(app.pane('pane-812')!.status).toBe('idle');
  expect(maestroStarts(app)).toHaveLength(1);

  await app.ask('mission:sendMessage', { missionId: id, text: 'Continuar' });
  await app.until(() => app.screen(id).includes('ended 4 turns in a row without any action'));
  const answered = maestroStarts(app)[1]!.args!;
  expect(answered.slice(0, 3)).toEqual(['exec', 'resume', expect.stringMatching(/^[\w-]{36}$/)]);
  expect(app.entries().map(({ text }) => text)).toContain('[USER MESSAGE DURING MISSION] Continuar');
  expect(maestroStarts(app)).toHaveLength(2 + 4); // one that acts, four that do nothing
  expect(app.notices.at(-1)).toMatch(/^The maestro has stopped moving the mission on/);
  await app.stopClean();
});
