import { expect, test } from 'vitest';
import { startWithRealClis } from './fixture.ts';
import { jsonIn } from './modelServer.ts';

test.each(['sonnet', 'gpt-6-sol', 'flash'])('a bot on %s sees the screen, and clicks a control', async (model) => {
  const { app, call } = await startWithRealClis(
    ({ results, pictures }) => {
      if (results.length === 0) return { call: 'computer_screenshot' };
      if (results.length === 1) return pictures === 1 ? { call: 'computer_elements' } : { say: 'I see nothing.' };
      const last = jsonIn(results.at(-1)!);
      if (results.length === 3) return { say: last.ok ? 'Clicked.' : results.at(-1) };
      return { call: 'computer_click', args: { element: 1, screenToken: last.screenToken } };
    },
    { env: { EVU_DESKTOP_DRIVER: 'fake' } },
  );
  const { bot } = await call('bots.create', { name: 'Ada', model, tools: { desktop: true } });
  const conversationId: string = (await call('bots.createConversation', bot.id)).conversation.id;
  await call('bots.send', conversationId, 'Open a new note');
  await expect.poll(async () => (await call('bots.activeRuns')).runs).toEqual([]);
  expect((await call('bots.messages', { conversationId })).messages.at(-1).text).toBe('Clicked.');
  expect(app().log).toContain('click element #1 via=model ok');
});
