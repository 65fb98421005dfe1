import type { questions as en } from '../en/questions.ts';
import type { Translation } from '../translation.ts';

export const questions: Translation<typeof en> = {
  answerPlaceholder: 'Type your answer, or dictate it…',
  send: 'Send',
  skip: 'Skip',
  skipped: 'Skipped',
  answerFailed: 'Não deu para enviar a resposta — tente de novo.',
};
