import { WEB_ERROR_CODES as CODES } from '@halvek/shared/domain/web/guards';
import { expect, test } from 'vitest';
import type { LiveTurn } from '../../bots/contract.ts';
import { WEB_MCP_SERVER } from '../../mcp/access.ts';
import { WebSessionError } from '../../state/core/errors.ts';
import { testState } from '../../state/testing.ts';
import type { WebSessionToolPort } from '../toolPort.ts';
import { webReadingTools } from './reading.ts';

test('a run that a signed-out account has kept from its page is not helped by a look at who is signed in', async () => {
  const { state } = testState();
  let isSignedIn = false;
  const page = { accountId: 'a', finalUrl: '', title: '', text: 'Sign in', truncated: false };
  const port = {
    check: async () => page,
    async read() {
      if (isSignedIn) return page;
      throw new WebSessionError(CODES.SESSION_EXPIRED, 'Signed out.');
    },
  } as unknown as WebSessionToolPort;
  const turn = { botId: 'bot', runId: 'run', delegationId: null, signal: new AbortController().signal } as LiveTurn;
  const tools = webReadingTools({
    port: async () => port,
    liveTurn: () => turn,
    hasDecisions: () => false,
    records: state.web,
  });
  const missing = async (name: string) => {
    const context = { caller: 'bot', botId: 'bot', missionId: null, paneId: null, server: WEB_MCP_SERVER } as const;
    const args = { accountId: 'a', url: 'https://site.com' };
    await tools.find((tool) => tool.name === name)!.handler(args as never, context);
    return state.web.webRefusals('run').map(({ code }) => code);
  };
  expect(await missing('web_page_read')).toEqual([CODES.SESSION_EXPIRED]);
  expect(await missing('web_session_check')).toEqual([CODES.SESSION_EXPIRED]);
  isSignedIn = true;
  expect(await missing('web_page_read')).toEqual([]);
});
