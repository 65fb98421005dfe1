import type { questions as en } from '../en/questions.ts';
import type { Translation } from '../translation.ts';

export const questions: Translation<typeof en> = {
  answerPlaceholder: 'Digite sua resposta, ou dite…',
  send: 'Enviar',
  skip: 'Pular',
  skipped: 'Pulada',
  answerFailed: 'Não deu para enviar a resposta — tente de novo.',
};
