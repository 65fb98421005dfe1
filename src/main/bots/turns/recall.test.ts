import { BotMessage } from '@halvek/shared/domain/bot/conversation';
import { expect, test } from 'vitest';
import { testBots } from '../testing.ts';
import { threadRecall } from './recall.ts';

const LEFT_OUT = '[earlier messages are left out: ask the person if you need them]';

const thread = (said: readonly { text: string; at: number }[], delegationId: string | null = null) => {
  const { hire, state, files } = testBots();
  const { id: botId, conversationId } = hire('Ada');
  for (const { text, at: createdAt } of said) {
    const message = { id: text, runId: text, botId, conversationId, role: 'bot', text, createdAt };
    state.bots.appendBotMessage(BotMessage.parse(message));
  }
  const turn = { botId, conversationId, runId: 'now', delegationId, chain: [], depth: 0 };
  const recall = threadRecall(state.bots, files);
  return async (room: number) => (await recall(turn, room)).split('\n').slice(1, -3);
};

test('the newest messages are told whole, and of the first that does not fit the end', async () => {
  const said = ['a'.repeat(50), `${'é'.repeat(100)} Clause 11`, 'b'.repeat(50)];
  const told = thread(said.map((text, n) => ({ text, at: Date.now() + n })));
  expect(await told(1000)).toEqual(said.map((text) => `you: ${text}`));
  expect(await told(80)).toEqual([LEFT_OUT, `you: …${'é'.repeat(7)} Clause 11`, `you: ${said[2]}`]);
  expect(await told(0)).toEqual([LEFT_OUT]);
});

test('a thread that is too long for one page says that it does not begin here', async () => {
  const said = Array.from({ length: 201 }, (_, at) => ({ text: `said ${at}`, at: Date.now() + at }));
  expect((await thread(said)(10_000)).slice(0, 2)).toEqual([LEFT_OUT, 'you: said 1']);
  expect((await thread(said.slice(1))(10_000))[0]).toBe('you: said 1');
  expect((await thread(said, 'of another bot')(10_000))[0]).toBe('[earlier messages are left out]');
});

test('what was said on another day is told with that day, or its "tomorrow" would be taken for ours', async () => {
  const told = thread([
    { text: 'The plumber comes tomorrow.', at: new Date(2026, 0, 5, 23, 59).getTime() },
    { text: 'He was here.', at: Date.now() },
  ]);
  expect(await told(1000)).toEqual(['you on Mon Jan 05 2026: The plumber comes tomorrow.', 'you: He was here.']);
});
