import { expect, test } from 'vitest';
import { z } from 'zod';
import { defineTool } from '../../mcp/tool.ts';
import { testBots } from '../testing.ts';
import { notingSteps } from './steps.ts';

const setUp = () => {
  const { hire, service, state } = testBots();
  const ada = hire('Ada');
  const noting = notingSteps(state.bots, (botId) => service.liveTurn(botId));
  const letter = noting(
    defineTool({
      name: 'send_letter',
      title: '',
      description: '',
      input: z.any(),
      handler: ({ to }) => (to === 'Eva' ? new Promise(() => {}) : { sent: to }),
    }),
  );
  const context = { caller: 'bot', botId: ada.id, missionId: null, paneId: null, server: null } as const;
  const write = (to: string) => letter.handler({ to }, context);
  const run = async () => {
    const { runId } = service.send({ conversationId: ada.conversationId, text: 'Write to all', trigger: 'schedule' });
    return { runId, ...(await ada.nextTurn()) };
  };
  return { ada, service, write, run };
};

test('a run is told what those before it had done that broke off, until one ends well', async () => {
  const { ada, service, write, run } = setUp();
  const first = await run();
  expect(first.text).not.toContain('broke off');
  await write('Ana');
  first.tell({ kind: 'result', failure: 'limit reached' });
  await service.runEnding(first.runId);

  const second = await run();
  expect(second.text).toMatch(/broke off.*limit reached[^]*send_letter \{"to":"Ana"\} → \{"sent":"Ana"\}/);
  await write('Ben');
  void write('Eva');
  service.cancel(second.runId);
  await service.runEnding(second.runId);

  const third = await run();
  expect(third.text).toMatch(/"Ana"[^]*"Ben"[^]*send_letter \{"to":"Eva"\} → cut off/);
  third.end();
  await service.runEnding(third.runId);
  expect((await run()).text).not.toContain('broke off');
  expect(ada.messages().at(-3)).not.toHaveProperty('steps');
});

test('of a very long run, the rest can be read', async () => {
  const { ada, service, write, run } = setUp();
  const first = await run();
  for (let at = 0; at < 200; at++) await write(`Person ${at}`);
  service.cancel(first.runId);
  await service.runEnding(first.runId);
  const { text } = await run();
  expect(text).toContain('"Person 199"');
  expect(text.length).toBeLessThan(8000);
  const [, place] = /by bot_conversation_read with the place "(.+?)"/.exec(text)!;
  let all = '';
  for (let next: string | null = place!; next !== null;) {
    const part: { messages: string; earlier: string | null } = await ada.call('conversation_read', { place: next });
    all = part.messages + all;
    next = part.earlier;
  }
  expect(all).toContain('"Person 0"');
});
