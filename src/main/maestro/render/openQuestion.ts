import { NEWLINE, paint } from './palette.ts';
import { wrap } from './text.ts';

/** The end of a turn, and what the app says of it. */
const AFTERWORD = /(?:\r\n)*\S*[▪▸] [^\r]*\r\n/g;
const TURN_END = /▪ /;

/** While the person is asked something, their question stays the last thing in the pane. */
export const keepQuestionLast = (text: string, question: string | null | undefined): string => {
  if (!question) return text;
  const kept = text.replace(AFTERWORD, '');
  return TURN_END.test(text) ? `${kept}${NEWLINE}${paint('amber', wrap(`? ${question}`))}${NEWLINE}` : kept;
};
