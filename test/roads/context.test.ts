/** A mission learns, the person reads what it has learned, and a later commit makes that stale. Pictures lie in dist/road. */
import { execSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { openWorkspace, prepareProject, startMission } from '../support/agentsAtWork.ts';
import { startApp, until } from '../support/window.ts';

const PITFALL = 'Prices are whole cents.';
const BY_HAND = 'Tests lie beside the code.';
const pictures = path.join(import.meta.dirname, '../../dist/road');

const board = (missionId: string): Step[] => [
  { mcp: 'mission_plan_set', args: { missionId, tasks: [{ title: 'Cart' }] } },
  {
    mcp: 'board_columns_set',
    args: { missionId, columns: ['Backlog', 'Done'] },
    save: { backlog: 'columns.0.columnId', done: 'columns.1.columnId' },
  },
];

/** A card on the cart's file, from its briefing to the close of its pane. */
const work = (missionId: string, title: string, agentId: string): Step[] => [
  {
    mcp: 'board_card_create',
    args: { missionId, columnId: '$backlog', type: 'task', title },
    save: { card: 'cardId' },
  },
  { mcp: 'pane_create', args: { agentId, cardId: '$card' }, save: { pane: 'paneId' } },
  { mcp: 'board_card_update', args: { cardId: '$card', assigneePaneId: '$pane' } },
  {
    mcp: 'pane_send',
    args: { paneId: '$pane', prompt: 'Go.', briefing: { cardId: '$card', task: { files: ['src/cart.ts'] } } },
    expect: { sent: true, briefingError: null },
  },
  { await: title },
  { mcp: 'pane_close', args: { paneId: '$pane' }, within: 60_000 }, // refused until its turn has ended
  { mcp: 'board_card_move', args: { cardId: '$card', columnId: '$done' } },
];

const finish = (missionId: string) => ({
  mcp: 'mission_finish',
  args: { missionId, summary: 'The cart adds up', leaveBranch: true },
});

const edit = (file: string, summary: string, ...more: Step[]): Step[][] => [
  [
    { tool: 'Edit', detail: file },
    { run: 'echo // more >> src/cart.ts && git commit -qam More' },
    ...more,
    { mcp: 'agent_report', args: { status: 'done', summary, cardId: '$card' } },
    { usage: [50_000, 900] },
  ],
];

test('a mission learns, and what it has learned turns stale with its file', async () => {
  const { folder, project, mark, isMarked, log, env } = prepareProject();
  const commit = (text: string) =>
    execSync(`mkdir -p src && echo ${text} >> src/cart.ts && git add src && git commit -qm Cart`, { cwd: project });
  commit('first');
  const prompts = () => {
    const lines = existsSync(log) ? readFileSync(log, 'utf8').split('\n').slice(0, -1) : [];
    const entries = lines.map((line) => JSON.parse(line));
    expect(entries.filter(({ event }) => event === 'failure')).toEqual([]);
    return entries.flatMap(({ event, text }) => (event === 'prompt' ? [text.replaceAll('\r', '\n') as string] : []));
  };
  const start = async () => {
    const started = await startApp({ folder, env });
    onTestFinished(() => started.discard());
    return started;
  };
  let app = await start();
  /** Lets the maestro close the pane once the app has read its cost, and with that its files, from the transcript. */
  const worked = async (title: string) => {
    const hasSpent = `evu.app.snapshot().then(({ panes, boardCards }) => panes.some(({ id, metrics }) =>
      metrics.usd > 0 && boardCards.some((card) => card.title === '${title}' && card.assigneePaneId === id)))`;
    await until(`the work on ${title}`, () => prompts() && app.evaluate(hasSpent));
    mark(title);
  };

  await openWorkspace(app, project);
  const file = `${project}-worktrees/cart/src/cart.ts`;
  const fact = { kind: 'pitfall', subject: 'Prices', statement: PITFALL, files: ['src/cart.ts'] };
  await startMission(app, (missionId) => ({
    maestro: [
      [
        { mcp: 'git_worktree_create', args: { branch: 'cart' } },
        { mcp: 'mission_rename', args: { missionId, name: 'A better cart' } },
        ...board(missionId),
        ...work(missionId, 'Totals', 'pilot'),
        ...work(missionId, 'Taxes', 'reviewer'),
        { mcp: 'project_memory_note', args: { section: 'Stack', content: 'See https://example.com/a/b.html' } },
        { mcp: 'ask_user', args: { question: 'Close it?', choices: ['Encerrar', 'Continuar'], closeMission: true } },
        // The answer can come with this call's result, or begin the next turn.
        { ...finish(missionId), within: 60_000 },
      ],
      [finish(missionId)],
    ],
    pilot: edit(file, 'Totals are summed', { mcp: 'context_fact_assert', args: fact }),
    reviewer: edit(file, 'Taxes are added'),
  }));
  await worked('Totals');
  await worked('Taxes');
  const second = prompts().find((text) => text.includes('## TASK\nTaxes'));
  expect(second).toContain(
    `## PITFALLS\n- [Prices] ${PITFALL}\n\n## PRIOR ART ON THESE FILES\n- Totals (done): Totals are summed`,
  );

  await app.click('A better cart');
  await app.click('[placeholder="Close it?"]'); // the maestro's field shows it a moment after its pane
  await app.type('Encerrar\r');
  await app.waitFor(`evu.app.snapshot().then(({ missions }) => missions[0].status === 'done')`);

  const open = async (tab: string, text: string) => {
    await app.click(tab);
    await app.sees(text);
    await app.picture(path.join(pictures, `context-${tab}.png`));
  };
  await open('Context engine', 'G5');
  await open('Facts', PITFALL);
  expect(await app.text()).not.toContain('Stale');
  await open('Episodes', 'Taxes');
  for (const card of ['Totals', 'Taxes'])
    expect(await app.text()).toMatch(new RegExp(`${card}\\s+DONE\\s+1\\s+\\$0\\.\\d*[1-9]`));
  await open('Briefings', 'estimate');
  await open('Taxes', '## BOARD PROTOCOL');
  await open('Compare', 'ENGINE ON (1)');

  await app.quit();
  commit('second');
  const memory = `${project}/.evu/memory/PROJECT.md`;
  writeFileSync(memory, `${readFileSync(memory, 'utf8')}\n## Conventions\n- ${BY_HAND}\n`);
  app = await start();
  await app.waitFor(`evu.contextEngine.facts({ staleOnly: true }).then(({ facts }) => facts.length === 1)`);
  await app.click('Context engine');
  await open('Facts', 'Stale');
  const preview = { adapter: 'claude', task: { title: 'More', files: ['src/cart.ts'] } };
  const told = `## CONVENTIONS\\n- ${BY_HAND}\\n[^]*${PITFALL} .check it: src/cart.ts changed since`;
  const warned = { briefing: { text: { $match: told } } };
  await startMission(app, () => ({
    maestro: [
      [{ await: 'learned' }, { mcp: 'context_briefing_compile', args: preview, expect: warned }, { mark: 'warned' }],
    ],
  }));
  await app.waitFor(`evu.contextEngine.facts({ kind: 'memory_item' }).then(({ facts }) => facts.length === 2)`);
  mark('learned');
  await until('the preview', () => prompts() && isMarked('warned'));
  expect(prompts().at(-1)).toMatch(/\[MEMORY NEEDS VERIFICATION\].*\n- Prices: .* \(changed since: src\/cart\.ts\)/);
});
