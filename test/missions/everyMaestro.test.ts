import { expect, test } from 'vitest';
import { prepareShop, startServices } from '../support/services.ts';

// Claude Code and Codex lead the missions of the other files.
test.each([
  ['gemini', 'gemini'],
  ['cursor', 'cursor-agent'],
  ['grok', 'grok'],
  ['evu-agent', 'evu-agent'],
] as const)('%s leads a mission, and closes it once the user agrees', async (maestro, cli) => {
  const app = await startServices(prepareShop(['claude', cli]), { maestro });
  const { id } = await app.createMission({
    maestro: [
      [
        { mcp: 'mission_plan_set', args: { missionId: '$mission', tasks: [{ title: 'Build the page' }] } },
        { mcp: 'pane_create', args: { agentId: 'pilot', adapter: 'claude' }, save: { P: 'paneId' } },
        { mcp: 'pane_send', args: { paneId: '$P', prompt: 'Build the page.' } },
        {
          mcp: 'pane_wait_any',
          args: { paneIds: ['$P'], settleMs: 0 },
          expect: { reports: [{ status: 'done', summary: 'Built' }] },
        },
        { usage: [1000, 320] },
        { mcp: 'ask_user', args: { question: 'Close the mission?', closeMission: true } },
      ],
      [{ mcp: 'mission_finish', args: { missionId: '$mission', summary: 'Delivered' } }],
    ],
    pilot: [[{ mcp: 'agent_report', args: { status: 'done', summary: 'Built' } }]],
  });
  expect(app.mission(id).maestro).toBe(maestro);
  await app.ask('mission:start', { missionId: id });
  await app.until(() => app.mission(id).closeAskedAt);
  expect(await app.ask('mission:sendMessage', { missionId: id, text: 'Encerrar' })).toEqual({ accepted: true });
  await app.until(() => app.state.get().panes[0]!.status === 'done');
  expect(app.mission(id)).toMatchObject({ status: 'done', summary: 'Delivered', inputTokens: 1000, outputTokens: 320 });
  await app.stopClean();
});
