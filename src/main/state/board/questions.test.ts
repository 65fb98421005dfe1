import { expect, test } from 'vitest';
import type { MaestroHandle } from '../../maestro/contract.ts';
import type { AppState } from '../index.ts';
import { aCard, aColumn, aMission, testState } from '../testing.ts';
import { speakPortuguese } from '../testLanguage.ts';

speakPortuguese();

const shot = { id: 'a1', title: 'Shot', path: '/store/a1.png', mimeType: 'image/png', addedBy: 'user', at: 1 };

const asked = () => {
  const kit = testState({
    missions: [aMission()],
    boardColumns: [aColumn()],
    boardCards: [aCard({ attachments: [shot] }), aCard({ id: 'card2', title: 'Two' })],
  });
  const { board } = kit.state;
  const questions = board.boardCardAsk('card1', [' Blue? ', ' ', 'Big?'], 'dev-1');
  return { ...kit, board, questions, card: board.requireBoardCard('card1') };
};

/** A maestro that takes what it is told. */
const listen = (state: AppState) => {
  const heard: string[] = [];
  const shown: string[] = [];
  state.maestros.liveMaestro = () => ({ send: (text: string) => heard.push(text) > 0 }) as unknown as MaestroHandle;
  state.maestroPanes = { push: (_missionId, text) => shown.push(text), setStatus() {}, attachMaestroSender() {} };
  return { heard, shown };
};

test('questions reach the person by notice and on the card', () => {
  const { board, questions, card, pushed } = asked();
  expect(questions).toMatchObject([{ text: 'Blue?', askedBy: 'dev-1', status: 'open' }, { text: 'Big?' }]);
  expect(card.activity.at(-1)).toMatchObject({ message: 'asked the client 2 question(s): "Blue?"; "Big?"' });
  board.boardCardAsk('card2', ['Now?'], 'maestro');
  expect(pushed('user:notify')).toMatchObject([
    {
      message: 'Há 2 perguntas esperando você no card Card. A primeira: Blue?\n2. Big? (2 em aberto)',
      level: 'warn',
      missionId: 'm1',
      cardId: 'card1',
    },
    { message: 'Há uma pergunta esperando você no card Two: Now? (1 em aberto)' },
  ]);
  expect(board.boardOpenQuestions('m1').map(({ cardTitle, text }) => `${cardTitle}: ${text}`)).toEqual([
    'Card: Blue?',
    'Card: Big?',
    'Two: Now?',
  ]);
  expect(() => board.boardCardAsk('card1', [' '], 'x')).toThrow(expect.objectContaining({ code: 'BOARD_NO_QUESTION' }));
});

test('a running maestro gets each answer at once, and its pane shows it', () => {
  const { state, board, questions, card } = asked();
  const { heard, shown } = listen(state);
  const touched: unknown[] = [];
  state.watchdog = { touch: (...call: unknown[]) => touched.push(call) } as unknown as typeof state.watchdog;
  const [blue, big] = questions.map(({ id }) => id) as [string, string];

  board.boardCardAnswer('card1', blue, { text: ' ', attachmentIds: ['foreign', 'a1'] });
  expect(card.questions[0]).toMatchObject({ status: 'answered', answer: { text: null, attachmentIds: ['a1'] } });
  board.boardCardSkipQuestion('card1', big);
  board.boardCardAnswer('card1', big, { text: ' Yes ', attachmentIds: [] });
  expect(heard).toEqual([
    `The client answered a question on the board.
Card: "Card" (cardId card1)
Question (asked by dev-1): Blue?
Answer: (no text — see attachments)
Attachments (1):
- Shot [image/png] /store/a1.png
1 question(s) on this card are still open.`,
    `The client SKIPPED a question on card "Card" (cardId card1, questionId ${big}): "Big?". Decide without it or ask differently with board_card_ask.`,
    `The client answered a question on the board.
Card: "Card" (cardId card1)
Question (asked by dev-1): Big?
Answer: Yes
Attachments: none
No open questions remain on this card — act on the answer.`,
  ]);
  expect(shown[0]).toContain('❯ usuário (resposta no board):');
  expect(shown[0]).not.toMatch(/[^\r]\n/);
  expect(card.activity.slice(1).map(({ actor, message }) => `${actor}: ${message}`)).toEqual([
    'user: answered "Blue?": (attachments only) [1 attachment(s)]',
    'evu: answer delivered to the maestro',
    'user: skipped "Big?"',
    'user: answered "Big?": Yes',
    'evu: answer delivered to the maestro',
  ]);
  expect(touched).toEqual(Array(3).fill(['m1', 'user']));
  // In a later turn, it is no order any more.
  expect(state.missions.resumeContext('m1')).toMatch(/"Big\?"\.\n[^]*Answer: Yes\nAttachments: none$/);
});

test('without a maestro the answer waits for the next one, also on the card; an empty one is refused', () => {
  const { state, board, questions, card } = asked();
  const answer = (questionId: string, text: string | null, ...attachmentIds: string[]) =>
    board.boardCardAnswer('card1', questionId, { text, attachmentIds });
  const { id } = questions[0]!;
  expect(() => answer('gone', 'Yes')).toThrow(expect.objectContaining({ code: 'NO_QUESTION' }));
  expect(() => answer(id, null, 'foreign')).toThrow(expect.objectContaining({ code: 'BOARD_EMPTY_ANSWER' }));
  expect(card.questions[0]).toMatchObject({ status: 'open' });
  answer(id, 'Yes');
  expect(card.activity.at(-1)?.message).toMatch(/^answer recorded on the card; the maestro is not running/);
  expect(state.missions.resumeContext('m1')).toMatch(/ {2}user: The client answered[^]*Answer: Yes/);
});
