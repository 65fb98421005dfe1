import type { Wire } from './wire.ts';

export const board = ({ call }: Wire) => ({
  readAttachment: (cardId: string, attachmentId: string) => call('board:attachment:read', { cardId, attachmentId }),
  answerQuestion: (cardId: string, questionId: string, text: string | null, attachmentIds: string[]) =>
    call('board:card:answer', { cardId, questionId, text, attachmentIds }),
  skipQuestion: (cardId: string, questionId: string) => call('board:card:skipQuestion', { cardId, questionId }),
  attachFile: (cardId: string, sourcePath: string, title?: string) =>
    call('board:card:attachFile', { cardId, sourcePath, title }),
});
