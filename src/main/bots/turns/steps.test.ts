import { expect, test, vi } from 'vitest';
import { z } from 'zod';
import { defineTool } from '../../mcp/tool.ts';
import { testBots } from '../testing.ts';
import { notingSteps } from './steps.ts';

const setUp = () => {
  const { hire, service, state } = testBots();
  const ada = hire('Ada');
  const noting = notingSteps(state.bots, (botId) => service.liveTurn(botId));
  const tool = { title: '', description: '', input: z.any() };
  const handler = ({ to }: { to: string }) => (to === 'Eva' ? new Promise(() => {}) : { ok: true, sent: to });
  const letter = noting(defineTool({ ...tool, name: 'send_letter', handler }));
  const keyboard = noting(defineTool({ ...tool, name: 'computer_type', handler: () => ({ ok: true }) }));
  const context = { caller: 'bot', botId: ada.id, missionId: null, paneId: null, server: null } as const;
  const write = (to: string) => letter.handler({ to }, context);
  const type = (text: string) => keyboard.handler({ text, screenToken: 'x'.repeat(64) }, context);
  const run = async () => {
    const { runId } = service.send({ conversationId: ada.conversationId, text: 'Write to all', trigger: 'schedule' });
    return { runId, ...(await ada.nextTurn()) };
  };
  return { ada, hire, service, state, write, type, run };
};

test('a run is told what those before it had done that broke off, until one ends well', async () => {
  const { service, write, type, run } = setUp();
  const first = await run();
  expect(first.text).not.toContain('broke off');
  await write('Ana');
  await type('a password');
  first.tell({ kind: 'result', failure: 'limit reached' });
  await service.runEnding(first.runId);

  const second = await run();
  expect(second.text).toMatch(/broke off[^]*send_letter \{"to":"Ana"\} → \{"ok":true,"sent":"Ana"\}/);
  expect(second.text).toContain('computer_type {} → {"ok":true}');
  await write('Ben');
  void write('Eva');
  service.cancel(second.runId);
  await service.runEnding(second.runId);

  const third = await run();
  expect(third.text).toMatch(/"Ana"[^]*"Ben"[^]*send_letter \{"to":"Eva"\} → cut off/);
  third.tell({ kind: 'tool', name: 'web_page_read', input: {} });
  third.end('Closed until Monday.'); // it has only looked
  await service.runEnding(third.runId);

  const fourth = await run();
  expect(fourth.text).toContain('"Ana"');
  await write('Joe');
  fourth.end();
  await service.runEnding(fourth.runId);
  expect((await run()).text).not.toContain('broke off');
});

test('a chat hides no run that broke off, and is none', async () => {
  const { ada, service, write, run } = setUp();
  const first = await run();
  await write('Ana');
  service.cancel(first.runId);
  await service.runEnding(first.runId);
  const chat = await ada.begin('What has happened?');
  expect(chat.text).toContain('"Ana"');
  await write('Ben');
  service.cancel(chat.runId);
  await service.runEnding(chat.runId);

  const next = await run();
  expect(next.text).toMatch(/"Ana"[^]*bot_conversation_read/);
  expect(next.text).not.toContain('"Ben"');
  await write('Ben');
  next.end();
  await service.runEnding(next.runId);
  expect((await run()).text).not.toContain('broke off');
});

test('a stopped answer is told also after others, which may have done other work, and is nothing to a peer’s task', async () => {
  const { ada, hire, service, write } = setUp();
  const stop = async (runId: string) => {
    service.cancel(runId);
    await service.runEnding(runId);
  };
  const first = await ada.begin('Write to all');
  await write('Ana');
  await stop(first.runId);

  const bob = hire('Bob');
  const { runId } = await bob.begin();
  await bob.ask(ada);
  expect((await ada.nextTurn()).text).not.toContain('broke off');
  await stop(runId);

  const second = await ada.begin('Go on');
  expect(second.text).toContain('"Ana"');
  await write('Ben');
  second.end();
  await service.runEnding(second.runId);
  await stop((await ada.begin('Thanks')).runId); // the next one knows nothing of the chat
  expect((await ada.begin('And the letters?')).text).toMatch(/broke off[^]*"Ana"/);
});

test('what a tool has done holds where no step can be noted, as on a full disk', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { ada, service, state, write, run } = setUp();
  const { runId, end } = await run();
  vi.spyOn(state.bots, 'updateBotMessage').mockImplementation(() => {
    throw new Error('the disk is full');
  });
  expect(await write('Ana')).toMatchObject({ sent: 'Ana' });
  end();
  expect(await service.runEnding(runId)).toMatchObject({ status: 'complete' });
  expect(ada.messages()).toHaveLength(2);
});

test('of a very long run, the rest can be read', async () => {
  const { ada, service, write, run } = setUp();
  const first = await run();
  for (let at = 0; at < 200; at++) await write(`Person ${at}`);
  service.cancel(first.runId);
  await service.runEnding(first.runId);
  const { text } = await run();
  expect(text).toContain('"Person 199"');
  expect(text.length).toBeLessThan(5000);
  let all = '';
  for (let next: string | null | undefined; next !== null;) {
    const part: { messages: string; earlier: string | null } = await ada.call('conversation_read', { place: next });
    all = part.messages + all;
    next = part.earlier;
  }
  expect(all).toContain('"Person 0"');
});
