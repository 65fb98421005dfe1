import { WebLoginRequest } from '@halvek/shared/domain/web/login';
import { afterEach, expect, test, vi } from 'vitest';
import { createToolKit } from '../../mcp/kit/index.ts';
import type { ToolCallContext } from '../../mcp/tool.ts';
import { testState } from '../../state/testing.ts';
import { MainWindow } from '../mainWindow.ts';
import { wireWeb } from './web.ts';

afterEach(() => void vi.unstubAllEnvs());

const wired = (fields: Parameters<typeof testState>[0] = {}, hasDecisions = false) => {
  const { state } = testState(fields);
  const bridge = { serverCommandForWeb: () => ['node', 'relay'], serverEnv: () => ({}) };
  const web = wireWeb({
    state,
    panes: null!,
    desktop: undefined,
    mainWindow: new MainWindow(),
    bridge: () => bridge as never,
    liveTurn: () => null,
    hasDecisions: () => hasDecisions,
    leaveAccount: async () => {},
  });
  return { state, web };
};

test.each([
  ['', true, true],
  ['off', false, false],
  ['of', false, 'web/unavailable'],
])('with the switch at "%s", bots get the web: %s, and the screen hears %s', async (word, hasServer, heard) => {
  vi.stubEnv('EVU_WEB_SESSIONS', word);
  const { web } = wired();
  expect(web.seams.webServer!({ id: 'ada' } as never) !== null).toBe(hasServer);
  const answer = Promise.try(() => web.handlers['web:accounts']().guards.enabled);
  expect(await answer.catch(({ code }) => code)).toBe(heard);
});

test.each([true, false])('the decided steps are offered only with a decision service: %s', (hasDecisions) => {
  const { state, web } = wired({}, hasDecisions);
  const step = web.tools(createToolKit(state)).find(({ name }) => name === 'web_page_step')!;
  expect([step.available!({} as ToolCallContext), web.browserPilot() !== null]).toEqual([hasDecisions, hasDecisions]);
});

test('a request that was open at the end of the last run has timed out', () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const ids = { id: 'r', accountId: 'a', botId: 'b', conversationId: 'c', runId: 'run', paneId: 'p' };
  const open = WebLoginRequest.parse({ ...ids, status: 'browser_open', createdAt: 1, expiresAt: Date.now() + 60_000 });
  expect(wired({ webLoginRequests: [open] }).state.web.listWebLoginRequests()).toMatchObject([
    { status: 'expired', paneId: null },
  ]);
});
