import { existsSync, writeFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { prepareProject, startedIn, startMission } from '../support/agentsAtWork.ts';
import { family, isRunning } from '../support/isRunning.ts';
import { startApp, until } from '../support/window.ts';

/** The maestro plans and briefs an executor, which does the work and reports. */
const scenario = (missionId: string) => ({
  maestro: [
    [
      { mcp: 'mission_plan_set', args: { missionId, tasks: [{ title: 'Build the greeting page' }] } },
      {
        mcp: 'board_columns_set',
        args: { missionId, columns: ['Backlog', 'In development', 'Done'] },
        save: { backlog: 'columns.0.columnId', dev: 'columns.1.columnId' },
      },
      {
        mcp: 'board_card_create',
        args: { missionId, columnId: '$backlog', type: 'task', title: 'Greeting page' },
        save: { card: 'cardId' },
      },
      { mcp: 'pane_create', args: { agentId: 'pilot', cardId: '$card' }, save: { pilot: 'paneId' } },
      { mcp: 'board_card_update', args: { cardId: '$card', assigneePaneId: '$pilot' } },
      { mcp: 'pane_send', args: { paneId: '$pilot', prompt: 'Build greeting.html' } },
      { mcp: 'pane_wait_any', args: { paneIds: ['$pilot'], timeoutMs: 30_000, settleMs: 0 } },
      { say: 'The page is there.' },
    ],
  ],
  pilot: [
    [
      { mcp: 'board_card_move', args: { cardId: '$card', columnId: '$dev' } },
      { write: 'greeting.html', text: '<h1>Hello</h1>' },
      { usage: [300, 250] },
      { mcp: 'agent_report', args: { status: 'done', summary: 'Greeting page written', cardId: '$card' } },
    ],
  ],
});

const startIn = async (script: (missionId: string) => object) => {
  const { folder, project, env } = prepareProject();
  const app = await startApp({ folder, env });
  onTestFinished(() => app.discard());
  return { app, project, id: await startMission(app, script) };
};

test('a maestro leads a mission: it plans, opens a pane, and hears of the work', async () => {
  const { app, project } = await startIn(scenario);
  const { panes } = await app.evaluate('evu.app.snapshot()');
  const screen = async () => (await app.evaluate(`evu.pane.scrollback('${panes[0].id}')`)).data as string;
  await until('the maestro to finish its turn', async () => /The page is there|fake cli/.test(await screen()));
  expect(await screen()).toContain('The page is there.');
  expect(existsSync(`${project}/greeting.html`)).toBe(true);

  await app.waitFor('evu.app.snapshot().then(({ missions }) => missions[0].inputTokens > 0)'); // read now and then
  const { missions, boardCards, boardColumns } = await app.evaluate('evu.app.snapshot()');
  expect(missions).toMatchObject([{ status: 'running', inputTokens: 300, outputTokens: 250 }]);
  const column = boardColumns.find((candidate: { id: string }) => candidate.id === boardCards[0].columnId);
  expect(column.title).toBe('In development');
});

test('the app ends within seconds though agents refuse to, and the mission can go on later', async () => {
  const { app, id } = await startIn((missionId) => ({
    maestro: [
      [
        { ignoreTerm: true },
        { mcp: 'mission_plan_set', args: { missionId, tasks: [{ title: 'Wait' }] } },
        { mcp: 'pane_create', args: { agentId: 'pilot' }, save: { pilot: 'paneId' } },
        { mcp: 'pane_send', args: { paneId: '$pilot', prompt: 'Wait' } },
        { hang: true },
      ],
    ],
    pilot: [[{ ignoreTerm: true }, { say: 'I stay.' }, { hang: true }]],
  }));
  const stays = async () => {
    const { panes } = await app.evaluate('evu.app.snapshot()');
    return panes[1] && (await app.evaluate(`evu.pane.scrollback('${panes[1].id}')`)).data.includes('I stay.');
  };
  await until('the executor to hang', stays);
  const processes = family(app.pid);
  await app.evaluate(`evu.settings.set({ locale: 'pt-BR' })`);
  const start = Date.now();
  void app.stop('SIGTERM');
  await app.stop('SIGTERM'); // a second request does not cut the first one short
  expect(Date.now() - start).toBeLessThan(6000);
  await until('the end of all processes', () => !processes.some(isRunning), 3000);

  const again = await startApp({ folder: app.folder });
  onTestFinished(() => again.discard());
  const { missions, settings } = await again.evaluate('evu.app.snapshot()');
  expect(missions).toMatchObject([{ id, status: 'paused' }]);
  expect(settings.locale).toBe('pt-BR');
});

test('an agent whose relay was killed goes on with a new one', async () => {
  const { app } = await startIn((missionId) => ({
    maestro: [
      [
        { mcp: 'mission_plan_set', args: { missionId, tasks: [{ title: 'One' }] } },
        { mark: 'planned' },
        { await: 'killed' },
        { mcp: 'mission_plan_set', args: { missionId, tasks: [{ title: 'Two' }] } },
        { mark: 'changed' },
        { hang: true },
      ],
    ],
  }));
  const mark = (name: string) => `${app.folder}/script.json.shared/marks/${name}`;
  await until('the plan', () => existsSync(mark('planned')));
  const relays = startedIn(app.folder).filter(({ command }) => command.includes('mcp-relay/main'));
  expect(relays).toHaveLength(1);
  process.kill(relays[0]!.pid, 'SIGKILL');
  writeFileSync(mark('killed'), '');
  await until('another plan', () => existsSync(mark('changed')));
  expect(JSON.stringify((await app.evaluate('evu.app.snapshot()')).tasks)).toContain('Two');
});
