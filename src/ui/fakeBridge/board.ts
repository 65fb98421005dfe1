/** Cards whose questions can be answered and whose evidence can be seen, over the fake bridge. */
import type { BoardAttachment, BoardCard, BoardCardQuestion } from '@halvek/shared/domain/board';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { refuse, type Replies } from './fakeBridge.ts';

const picture = (title: string) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 180"><rect width="320" height="180" fill="#1c2036"/><text x="160" y="96" fill="#fff" font-family="sans-serif" font-size="18" text-anchor="middle">${title}</text></svg>`,
  )}`;

export const boardReplies = (state: AppSnapshot, patch: (change: Partial<AppSnapshot>) => void): Replies => {
  const change = (cardId: string, of: (card: BoardCard) => Partial<BoardCard>): BoardCard => {
    const old = state.boardCards.find(({ id }) => id === cardId) ?? refuse('CARD_NOT_FOUND', 'The card is gone.');
    const card = { ...old, ...of(old), updatedAt: Date.now() };
    patch({ boardCards: state.boardCards.map((other) => (other.id === cardId ? card : other)) });
    return card;
  };
  const settle = (cardId: string, questionId: string, result: Partial<BoardCardQuestion>) =>
    change(cardId, ({ questions }) => ({
      questions: questions.map((question) => (question.id === questionId ? { ...question, ...result } : question)),
    }));

  return {
    'board:attachment:read': ({ cardId, attachmentId }) => {
      const attachments = state.boardCards.find(({ id }) => id === cardId)?.attachments ?? [];
      const { title, mimeType } =
        attachments.find(({ id }) => id === attachmentId) ?? refuse('ATTACH_NOT_FOUND', 'The file is gone.');
      if (title.startsWith('missing')) refuse('ATTACH_GONE', 'The file is gone.');
      return { dataUrl: picture(title), mimeType, title };
    },
    'board:card:attachFile': ({ cardId, sourcePath, title = sourcePath }) => {
      const attachment: BoardAttachment = {
        id: `evidence-${Math.random()}`,
        title,
        path: sourcePath,
        mimeType: title.endsWith('.png') ? 'image/png' : 'application/octet-stream',
        addedBy: 'user',
        at: Date.now(),
      };
      change(cardId, ({ attachments }) => ({ attachments: [...attachments, attachment] }));
      return attachment;
    },
    'board:card:answer': ({ cardId, questionId, text, attachmentIds }) =>
      settle(cardId, questionId, { status: 'answered', answer: { text, attachmentIds, answeredAt: Date.now() } }),
    'board:card:skipQuestion': ({ cardId, questionId }) => settle(cardId, questionId, { status: 'skipped' }),
    'attachment:saveData': ({ name, data }) => ({ path: `/staged/${name}`, name, size: data.length, mime: '' }),
  };
};
