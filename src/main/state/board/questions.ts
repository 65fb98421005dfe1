import { randomUUID } from 'node:crypto';
import type { BoardAttachment, BoardCard, BoardCardQuestion } from '@halvek/shared/domain/board';
import type { StateContext } from '../core/context.ts';
import { BoardError } from '../core/errors.ts';
import { say } from '../texts.ts';
import type { Board } from './index.ts';

export const openQuestions = (card: Pick<BoardCard, 'questions'>) =>
  card.questions.filter(({ status }) => status === 'open');

const formatQuestionAnswer = (
  card: Pick<BoardCard, 'id' | 'title'>,
  question: BoardCardQuestion,
  attachments: readonly BoardAttachment[],
): string =>
  [
    'The client answered a question on the board.',
    `Card: "${card.title}" (cardId ${card.id})`,
    `Question (asked by ${question.askedBy}): ${question.text}`,
    `Answer: ${question.answer?.text ?? '(no text — see attachments)'}`,
    attachments.length > 0 ? `Attachments (${attachments.length}):` : 'Attachments: none',
    ...attachments.map(({ title, mimeType, path }) => `- ${title} [${mimeType}] ${path}`),
  ].join('\n');

type Questions = Pick<Board, 'boardCardAsk' | 'boardCardAnswer' | 'boardCardSkipQuestion' | 'boardOpenQuestions'>;

export const boardQuestions = (
  ctx: StateContext<'announceVoice' | 'board' | 'inbox' | 'missions' | 'notify' | 'observers'>,
): Questions => {
  const { state, store, now } = ctx;

  const changed = (card: BoardCard, actor: string, message: string) => {
    const at = now();
    card.activity.push({ at, actor, message });
    card.updatedAt = at;
    state.board.pushBoard([card.id]);
  };

  /**
   * The next maestro hears it too: this one may not be there, or end before it has read it. But `order` is for now
   * alone: some maestros are told in each turn what was said before, and would do it again.
   */
  const tellMaestros = (missionId: string, text: string, order: string) => {
    state.missions.rememberSaid(missionId, 'board', text);
    return state.inbox.tellMaestro(missionId, text + order);
  };

  return {
    boardCardAsk(cardId, texts, actor) {
      const card = state.board.requireBoardCard(cardId);
      const asked = texts
        .map((text) => text.trim())
        .filter(Boolean)
        .map((text): BoardCardQuestion => ({
          id: randomUUID(),
          text,
          askedBy: actor,
          status: 'open',
          createdAt: now(),
          answer: null,
        }));
      const [first] = asked;
      if (!first) throw new BoardError('BOARD_NO_QUESTION', 'Pass at least one non-empty question.');
      card.questions.push(...asked);
      const quoted = asked.map(({ text }) => `"${text}"`).join('; ');
      changed(card, actor, `asked the client ${asked.length} question(s): ${quoted}`);

      const { missionId, title } = card;
      const sentence =
        asked.length === 1
          ? say('oneQuestion', { title, text: first.text })
          : say('questions', { asked: asked.length, title, text: first.text });
      // All of them in writing: on the phone, nothing else shows them.
      const others = asked.slice(1).map(({ text }, at) => `\n${at + 2}. ${text}`);
      const written = sentence + others.join('');
      state.notify(say('withOpenQuestions', { sentence: written, open: openQuestions(card).length }), 'warn', {
        missionId,
        cardId,
      });
      state.announceVoice(missionId, sentence, 'warn');
      for (const question of asked) state.observers.questionAsked(card, question);
      return asked;
    },

    boardCardAnswer(cardId, questionId, answer) {
      const card = state.board.requireBoardCard(cardId);
      const question = state.board.requireBoardQuestion(card, questionId);
      const text = answer.text?.trim() || null;
      const attachments = card.attachments.filter(({ id }) => answer.attachmentIds.includes(id));
      if (text === null && attachments.length === 0) {
        throw new BoardError('BOARD_EMPTY_ANSWER', 'An answer needs text or at least one attachment of this card.');
      }
      question.status = 'answered';
      question.answer = { text, attachmentIds: attachments.map(({ id }) => id), answeredAt: now() };
      const files = attachments.length > 0 ? ` [${attachments.length} attachment(s)]` : '';
      changed(card, 'user', `answered "${question.text}": ${text ?? '(attachments only)'}${files}`);

      const open = openQuestions(card).length;
      const order =
        open > 0
          ? `\n${open} question(s) on this card are still open.`
          : '\nNo open questions remain on this card — act on the answer.';
      const delivered = tellMaestros(card.missionId, formatQuestionAnswer(card, question, attachments), order);
      const message = delivered
        ? 'answer delivered to the maestro'
        : 'answer recorded on the card; the maestro is not running — it will see it on board_read';
      card.activity.push({ at: now(), actor: 'evu', message });
      state.board.pushBoard([cardId]);
      state.observers.questionAnswered(card, question);
      return card;
    },

    boardCardSkipQuestion(cardId, questionId) {
      const card = state.board.requireBoardCard(cardId);
      const question = state.board.requireBoardQuestion(card, questionId);
      question.status = 'skipped';
      question.answer = null;
      changed(card, 'user', `skipped "${question.text}"`);
      tellMaestros(
        card.missionId,
        `The client SKIPPED a question on card "${card.title}" (cardId ${cardId}, questionId ${questionId}): "${question.text}".`,
        ' Decide without it or ask differently with board_card_ask.',
      );
      state.observers.questionSkipped(card);
      return card;
    },

    boardOpenQuestions: (missionId) =>
      store.snapshot.boardCards
        .filter((card) => card.missionId === missionId)
        .flatMap((card) =>
          state.missions.unanswered(card).map(({ text }) => ({ cardId: card.id, cardTitle: card.title, text })),
        ),
  };
};
