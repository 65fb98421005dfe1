/** A mission whose pane the decision service chooses, in the real window and over TLS. */
import { readFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { choice, noul, PANE_ANSWERS, startDecisionService } from '../peers/decisionService/server.ts';
import { openWorkspace, prepareProject, startMission } from '../support/agentsAtWork.ts';
import { lacks } from '../support/systemPackages.ts';
import { startApp } from '../support/window.ts';

const scenario = (missionId: string) => ({
  maestro: [
    [
      { mcp: 'mission_plan_set', args: { missionId, tasks: [{ title: 'Tidy up' }] } },
      {
        mcp: 'board_columns_set',
        args: { missionId, columns: ['Backlog', 'In development', 'Done'] },
        save: { dev: 'columns.1.columnId' },
      },
      {
        mcp: 'board_card_create',
        args: { missionId, columnId: '$dev', type: 'task', title: 'Untangle the basket' },
        save: { card: 'cardId' },
      },
      { mcp: 'pane_create', args: { cardId: '$card' }, save: { pane: 'paneId' } },
      { mcp: 'board_card_update', args: { cardId: '$card', assigneePaneId: '$pane' } },
      { mcp: 'pane_send', args: { paneId: '$pane', prompt: 'Begin' } },
      { await: 'reported' },
      {
        mcp: 'mission_inbox',
        expect: { reports: [{ status: 'failed', suggestedNextAction: { verdict: 'CHANGE_MODEL', model: 'sonnet' } }] },
      },
      { say: 'I will take a stronger model.' },
    ],
  ],
  pane: [
    [
      { mcp: 'agent_report', args: { status: 'failed', summary: 'The basket is beyond me', cardId: '$card' } },
      { mark: 'reported' },
    ],
  ],
});

test.skipIf(lacks('certificates'))('the service chooses role and model, and judges the report', async () => {
  const { folder, project, log, env } = prepareProject();
  const service = await startDecisionService({ tls: folder });
  onTestFinished(() => service.stop());
  const tooWeak = { next_action: choice('change_model'), model_was_wrong: noul(0.9) };
  service.reply = { answers: { ...PANE_ANSWERS, ...tooWeak } };
  const app = await startApp({ folder, env: { ...env, ...service.env } });
  onTestFinished(() => app.discard());
  await openWorkspace(app, project);
  await service.connected();

  await startMission(app, scenario);
  await app.click('Add a greeting page');
  await app.sees('I will take a stronger model.');
  await app.sees('haiku');
  expect((await app.evaluate('evu.app.snapshot()')).panes[1]).toMatchObject({ agentId: 'reviewer', model: 'haiku' });
  expect(service.asks.filter(({ questions }) => questions.which_agent ?? questions.which_model)).toHaveLength(1);
  const [promptFile] = /[^"]+system-prompt\.md/.exec(readFileSync(log, 'utf8'))!;
  expect(readFileSync(promptFile, 'utf8')).toContain('LEAVE BOTH adapter AND model OUT');

  const trace = () => app.evaluate('evu.decisionTrace.list({})');
  await expect.poll(trace).toMatchObject([
    { decision: 'admit_pane' }, // a busy machine may need more than its 450 ms
    { decision: 'which_agent', chosen: 'reviewer', candidates: ['pilot', 'reviewer'] },
    { decision: 'which_model', chosen: 'haiku', provider: 'ovix' },
    { decision: 'next_action', chosen: 'CHANGE_MODEL', outcome: 'failed' },
  ]);
  expect(JSON.stringify(await trace())).not.toContain('basket');
});
