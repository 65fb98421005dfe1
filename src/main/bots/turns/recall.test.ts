import { BotMessage } from '@halvek/shared/domain/bot/conversation';
import { expect, test } from 'vitest';
import { testBots } from '../testing.ts';
import { threadReader } from './recall.ts';

interface Said {
  text: string;
  role?: 'user' | 'bot';
  at?: number;
}

const thread = (said: readonly Said[]) => {
  const { hire, state, files } = testBots();
  const { id: botId, conversationId } = hire('Ada');
  for (const [n, { text, role = 'bot', at = Date.now() }] of said.entries()) {
    const message = { id: `m${n}`, runId: `m${n}`, botId, conversationId, role, text, createdAt: at };
    state.bots.appendBotMessage(BotMessage.parse(message));
  }
  const turn = { botId, conversationId, runId: 'now', delegationId: null, chain: [], depth: 0 };
  const reader = threadReader(state.bots, files);
  return {
    told: async (room = 100_000, delegationId: string | null = null) =>
      (await reader.recall({ ...turn, delegationId }, room)).split('\n').slice(1, -3),
    read: (ask: { place?: string; find?: string } = {}) => reader.read(turn, { find: '', ...ask }),
  };
};
const leftOut = (place: string) =>
  `[earlier messages are left out: if you need them, call bot_conversation_read with the place "${place}"]`;

test('the last exchange is told whole, and of what was before it so much as is worth its price', async () => {
  const question = 'q'.repeat(5000);
  const answer = 'a'.repeat(20_000);
  const long = thread([{ text: 'Before' }, { text: question, role: 'user' }, { text: answer }]);
  expect(await long.told()).toEqual([leftOut('m0'), `user: ${question}`, `you: ${answer}`]);
  expect(await long.told(20_100)).toEqual([leftOut('m1:4912'), `user: …${'q'.repeat(88)}`, `you: ${answer}`]);
  // What another bot asks stands on its own.
  expect(await long.told(100_000, 'task')).toEqual([leftOut('m2:8006'), `you: …${'a'.repeat(11_994)}`]);
});

test('what is left out can be read on from there, to the beginning, or searched', async () => {
  const said = Array.from({ length: 450 }, (_, n) => ({ text: `said ${n}` }));
  said[1]!.text = `Telhado: ${'é'.repeat(30_000)}`;
  const { told, read } = thread(said);
  const [first, second] = await told();
  expect([first, second]).toEqual([leftOut('m250'), 'you: said 251']);

  let place: string | null = 'm250';
  let all = '';
  for (let calls = 0; place !== null; calls++) {
    const { lines, earlier } = await read({ place });
    expect(lines.join('\n').length).toBeLessThanOrEqual(12_200);
    expect(calls).toBeLessThan(9);
    all = [...lines, all].join('\n');
    place = earlier;
  }
  const whole = [...said.slice(0, 251).map(({ text }) => `you: ${text}`), ''].join('\n');
  expect(all.replaceAll('\nyou: …', '')).toBe(whole);

  expect(await read({ find: 'SAID 7' })).toMatchObject({
    lines: expect.arrayContaining(['you: said 447', 'you: said 327']),
  });
  expect((await read({ find: 'telhado' })).lines.join()).toMatch(/^you: …é+$/);
  expect(await read({ find: 'nothing like it' })).toEqual({ lines: [], earlier: null });
});

test('what was said on another day is told with that day, or its "tomorrow" would be taken for ours', async () => {
  const { told } = thread([
    { text: 'The plumber comes tomorrow.', at: new Date(2026, 0, 5, 23, 59).getTime() },
    { text: 'He was here.', at: Date.now() },
  ]);
  expect(await told()).toEqual(['you on Mon Jan 05 2026: The plumber comes tomorrow.', 'you: He was here.']);
});
