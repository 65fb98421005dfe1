import { expect, test } from 'vitest';
import { aHop, aMessage } from '../../fakeBridge/sampleBots.ts';
import { delegationsOf } from '../delegation/hops.ts';
import { splitHarnessUpdate } from './harnessBlock.ts';
import { buildThread, sameTurn, type Turn } from './thread.ts';

type Input = Parameters<typeof buildThread>[0];

const question = aMessage('r1', { role: 'user' });
const answer = aMessage('a', { text: 'Asking. Done.', createdAt: 1 });
const hop = aHop('hop', { createdAt: 100 });
const search = (at: number) => ({ r1: [{ runId: 'r1', botId: 'atlas', query: '', matches: [], declined: [], at }] });

const outline = (input: Partial<Input>) =>
  buildThread({ messages: [question, answer], delegations: [], ...input }).map((item) =>
    item.kind === 'turn'
      ? item.blocks.map((block) => (block.kind === 'text' ? block.message.text : block.kind))
      : item.kind,
  );

test.each<[string, Partial<Input>, unknown[]]>([
  ['a question without an answer has no turn', { messages: [question] }, ['user']],
  ['a run that has said nothing yet has one', { messages: [], activeRunId: 'r1' }, [[]]],
  ['an answer whose question is not loaded', { messages: [answer] }, [['Asking. Done.']]],
  [
    'a watched answer is cut where the hop began',
    { delegations: [hop], offsets: { hop: { messageId: 'a', offset: 7 } } },
    ['user', ['Asking.', 'hop', ' Done.']],
  ],
  [
    'it stays so when it is stored, at its end; what is asked again later follows it',
    {
      messages: [question, { ...answer, createdAt: 200 }],
      delegations: [hop, aHop('again', { createdAt: 300, hopNumber: 2 })],
      offsets: { hop: { messageId: 'a', offset: 7 } },
    },
    ['user', ['Asking.', 'hop', ' Done.', 'hop']],
  ],
  ['a stored one follows its hops', { delegations: [hop] }, ['user', ['hop', 'Asking. Done.']]],
  [
    'a running one without offsets stays above',
    { delegations: [hop], activeRunId: 'r1' },
    ['user', ['Asking. Done.', 'hop']],
  ],
  [
    'a failure after a hop is shown though it has no words',
    { delegations: [hop], messages: [{ ...answer, text: '', status: 'error' }] },
    [['hop', '']],
  ],
  [
    'a failure that was tried again gives way to that answer',
    { messages: [aMessage('b', { status: 'error', retryAfterSec: 3 }), answer] },
    [['Asking. Done.']],
  ],
  [
    'a search that led to a hop is on its card',
    { delegations: [hop], searches: search(140) },
    ['user', ['hop', 'Asking. Done.']],
  ],
  [
    'a later one stands alone',
    { delegations: [hop], searches: search(160) },
    ['user', ['hop', 'Asking. Done.', 'search']],
  ],
])('%s', (_, input, expected) => {
  expect(outline(input)).toEqual(expected);
});

test('a turn is drawn again only when something in it has changed', () => {
  const offsets = { hop: { messageId: 'a', offset: 7 } };
  const turn = (delegation = hop) => buildThread({ messages: [answer], delegations: [delegation], offsets })[0] as Turn;
  expect(sameTurn(turn(), turn())).toBe(true);
  expect(sameTurn(turn(), turn({ ...hop, status: 'completed' }))).toBe(false);
});

test('a nested hop shows where its run began, and in the thread of the bot that asked', () => {
  const nested = aHop('nested', { conversationId: 'with-iris', parentDelegationId: 'hop' });
  expect(delegationsOf('with-atlas', [hop, nested])).toEqual([hop, nested]);
  expect(delegationsOf('with-iris', [hop, nested])).toEqual([nested]);
});

test.each([
  [
    'Hi\n\n<harness_update>{"add":[1],"confirm":[1,2]}</harness_update> Bye',
    false,
    'Hi\n\nBye',
    { added: 1, confirmed: 2, removed: 0 },
  ],
  ['Hi <harness_update>```{}```</harness_update>', false, 'Hi', { state: 'invalid' }],
  ['Hi <harness_update>{"ad', true, 'Hi', null],
  ['Hi <harness_update>{"ad', false, 'Hi', { state: 'invalid' }],
])('the notes in %j', (written, streaming, text, chip) => {
  expect(splitHarnessUpdate(written, streaming)).toMatchObject({ text, chip });
});
