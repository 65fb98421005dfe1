/** Five bots, and a thread in which a card of every kind stands. */
import { Bot } from '@halvek/shared/domain/bot/bot';
import { BotConversation, BotMessage } from '@halvek/shared/domain/bot/conversation';
import { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import type { z } from 'zod';

const start = Date.now() - 600_000;

export const aBot = (name: string, fields: Partial<z.input<typeof Bot>> = {}): Bot =>
  Bot.parse({
    id: name.toLowerCase(),
    name,
    avatar: { glyph: 'bot', accent: 'accent' },
    createdAt: 0,
    updatedAt: 0,
    ...fields,
  });

/** By default Atlas's answer in the run "r1". */
export const aMessage = (id: string, fields: Partial<z.input<typeof BotMessage>> = {}): BotMessage =>
  BotMessage.parse({
    id,
    conversationId: 'with-atlas',
    botId: 'atlas',
    role: 'bot',
    text: id,
    runId: 'r1',
    createdAt: 0,
    ...fields,
  });

/** By default Atlas's request to Iris in the run "r1". */
export const aHop = (id: string, fields: Partial<z.input<typeof BotDelegation>> = {}): BotDelegation =>
  BotDelegation.parse({
    id,
    rootMessageId: 'r1',
    conversationId: 'with-atlas',
    fromBotId: 'atlas',
    toBotId: 'iris',
    hopNumber: 1,
    status: 'working',
    request: { objective: 'Morning flights to São Paulo on 12 March, under $200.' },
    createdAt: 0,
    updatedAt: 0,
    ttlMs: 1_200_000,
    ...fields,
  });

const bots = (
  [
    ['Atlas', 'compass', 'Plans your day and asks specialists when it needs one.'],
    ['Iris', 'plane', 'Finds and compares flights.'],
    ['Juno', 'calendar', 'Keeps your calendar, and holds time for what matters.'],
    ['Ledger', 'briefcase', 'Sorts receipts and tells what a trip has cost.'],
    ['Post', 'mail', 'Reads the inbox and drafts replies.'],
  ] as const
).map(([name, glyph, summary], at) =>
  aBot(name, {
    avatar: { glyph, accent: 'accent' },
    capability: { summary },
    delegation: { canDelegate: at === 0, delegable: at > 0 },
  }),
);

const hop = (run: number, hopNumber: number, to: number, fields: Partial<z.input<typeof BotDelegation>>) => {
  const { id: botId, name, capability } = bots[to]!;
  const createdAt = start + run * 100_000 + hopNumber * 1000;
  const candidates = [{ botId, name }];
  return aHop(`hop-${run}-${hopNumber}`, {
    rootMessageId: `r${run}`,
    hopNumber,
    toBotId: botId,
    why: capability.summary,
    candidates,
    createdAt,
    ...fields,
  });
};
const ended = (run: number) => ({
  startedAt: start + run * 100_000 + 2000,
  finishedAt: start + run * 100_000 + 10_400,
});
const refusal = (code: string) => ({ error: { code: `bots/${code}`, message: code } });
const usage = { inputTokens: 1500, outputTokens: 300, costLabel: '≈ $0.03' };
const stay = (title: string, price: string) => ({
  id: title,
  title,
  price,
  subtitle: 'Pinheiros',
  rating: '4.8',
  details: ['2 guests', 'Breakfast'],
  linkUrl: 'https://stays.example/1',
});

export const sampleBots = {
  bots,
  botConversations: [BotConversation.parse({ id: 'with-atlas', botId: 'atlas', createdAt: start, updatedAt: start })],
  botDelegations: [
    hop(1, 1, 1, {
      ...ended(1),
      status: 'completed',
      usage,
      result: {
        summary: 'Three places have a room.',
        cards: [stay('Casa Verde', '$82'), stay('Hotel Ipê', '$110'), stay('Loft 21', '$96')],
      },
    }),
    hop(2, 1, 3, { ...ended(2), status: 'failed', ...refusal('callee-unavailable') }),
    hop(2, 2, 4, { ...ended(2), status: 'failed', ...refusal('budget-exhausted') }),
    hop(2, 3, 2, { ...ended(2), status: 'expired' }),
    hop(2, 4, 1, { ...ended(2), status: 'canceled' }),
    hop(2, 5, 4, { ...ended(2), status: 'rejected', ...refusal('edge-denied') }),
    hop(3, 1, 3, { status: 'submitted', queuePosition: 2 }),
    hop(3, 2, 4, { status: 'working', startedAt: Date.now(), activity: ['Reading the booking mail'] }),
    hop(3, 3, 3, {
      status: 'input_required',
      fromBotId: 'post',
      parentDelegationId: 'hop-3-2',
      clarifications: [{ question: 'Which card?', askedAt: start }],
    }),
    hop(3, 4, 1, {
      ...ended(3),
      status: 'completed',
      usage,
      result: { summary: 'Two fit. The 07:10 lands at 08:20 and costs **$148**. The 09:35 costs **$121**.' },
    }),
    hop(3, 5, 2, {
      status: 'awaiting_approval',
      activity: ['Risk: writes or sends something'],
      request: { objective: 'Hold 06:00 to 09:00 on 12 March.', context: 'Flight number, times and the airport.' },
    }),
  ],
};

export const SAMPLE_IMAGE_ID = '7b0e6c1e-4a55-4c0b-9a53-2f5d1f6f0a11';

const exchange = (run: number, question: string, answer: Partial<z.input<typeof BotMessage>>) => {
  const both = { runId: `r${run}`, createdAt: start + run * 100_000 };
  return [aMessage(`r${run}`, { ...both, role: 'user', text: question }), aMessage(`a${run}`, { ...both, ...answer })];
};

export const sampleMessages = [
  ...exchange(1, 'Where can I stay in São Paulo? Draw me a postcard, too.', {
    text: '**Casa Verde** is the best of the three.\n\n<harness_update>{"add": [{}, {}], "confirm": [1]}</harness_update>',
    images: [{ id: SAMPLE_IMAGE_ID, mimeType: 'image/png', width: 128, height: 128, alt: 'A postcard' }],
    usage,
  }),
  ...exchange(2, 'What did my last trip cost?', { text: 'Nobody could tell me just now.' }),
  ...exchange(3, 'Find me a flight to São Paulo tomorrow morning, and put it in my calendar.', { text: '' }),
];
