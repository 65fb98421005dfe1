import { BotMessage } from '@halvek/shared/domain/bot/conversation';
import { expect, test } from 'vitest';
import { testBots } from '../testing.ts';
import { threadRecall } from './recall.ts';

test('the newest messages are told whole, and of the first that does not fit the end', async () => {
  const { hire, state, files } = testBots();
  const { id: botId, conversationId } = hire('Ada');
  const said = ['a'.repeat(50), `${'é'.repeat(100)} Clause 11`, 'b'.repeat(50)];
  for (const [createdAt, text] of said.entries()) {
    const message = { id: text, runId: text, botId, conversationId, role: 'bot', text, createdAt };
    state.bots.appendBotMessage(BotMessage.parse(message));
  }
  const turn = { botId, conversationId, runId: 'now', delegationId: null, chain: [], depth: 0 };
  const recall = threadRecall(state.bots, files);
  const told = async (room: number) => (await recall(turn, room)).split('\n').slice(1, -3);
  expect(await told(1000)).toEqual(said.map((text) => `you: ${text}`));
  expect(await told(80)).toEqual([`you: …${'é'.repeat(7)} Clause 11`, `you: ${said[2]}`]);
  expect(await told(0)).toEqual([]);
});
