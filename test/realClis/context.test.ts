import { expect, test } from 'vitest';
import { startWithRealClis } from './fixture.ts';
import { jsonIn, type Reply } from './modelServer.ts';

test("Claude Code gets its briefing whole, and the file that it has written and committed is its card's", async () => {
  const worked = Promise.withResolvers<void>();
  let missionId = '';
  const app = await startWithRealClis(async ({ prompts, results }): Promise<Reply> => {
    const briefed = /^Path: (.+)$/m.exec(prompts.findLast((text) => text.includes('[BRIEFING compiled')) ?? '');
    const fact = { kind: 'pitfall', subject: 'Prices', statement: 'Whole cents.', files: ['cart.ts'] };
    if (briefed) {
      const executor = [
        { call: 'Write', args: { file_path: `${briefed[1]}/cart.ts`, content: 'export {};\n' } },
        { shell: 'git add cart.ts && git commit -qm Cart' },
        { call: 'context_fact_assert', args: fact },
      ];
      return executor[results.length] ?? { say: 'Done.' };
    }
    const { columns, cardId, paneId } = Object.assign({}, ...results.map(jsonIn));
    if (results.length === 7) await worked.promise;
    const maestro = [
      { call: 'git_worktree_create', args: { branch: 'cart' } },
      { call: 'mission_plan_set', args: { missionId, tasks: [{ title: 'Cart' }] } },
      { call: 'board_columns_set', args: { missionId, columns: ['Backlog', 'Done'] } },
      { call: 'board_card_create', args: { missionId, columnId: columns?.[0].columnId, type: 'task', title: 'Cart' } },
      { call: 'pane_create', args: { agentId: 'pilot', cardId } },
      { call: 'board_card_update', args: { cardId, assigneePaneId: paneId } },
      { call: 'pane_send', args: { paneId, prompt: 'Write the cart.', briefing: { cardId } } },
      { call: 'pane_close', args: { paneId } },
    ];
    return maestro[results.length] ?? { say: 'Closed.' };
  });
  const { call, model, workspaceId } = app;
  await call('settings.set', { maestro: 'claude-code' });
  missionId = (await call('mission.create', { workspaceId, mode: 'squad', squadId: 'app-factory', brief: 'Cart' })).id;
  await call('mission.start', missionId);

  const executor = async () => (await call('app.snapshot')).panes.find(({ engine }: any) => engine !== 'maestro');
  await expect.poll(executor).toMatchObject({ status: 'idle', metrics: { turns: 1 } });
  await expect.poll(() => call('contextEngine.facts', {})).toMatchObject({ facts: [{ statement: 'Whole cents.' }] });
  worked.resolve();
  await expect
    .poll(() => call('contextEngine.episodes', {}))
    .toMatchObject([{ filesTouched: [{ path: 'cart.ts', mode: 'write' }] }]);
  const [{ text }] = await call('contextEngine.briefings', {});
  expect(model.requests.some(({ prompts }) => prompts.some((prompt) => prompt.includes(text)))).toBe(true);
});
