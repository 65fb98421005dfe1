import { NEWLINE, paint } from './palette.ts';
import { linesOf } from './text.ts';

/** The end of a turn, and what the app says of it. */
const AFTERWORD = /(?:\r\n)*\S*[▪▸] [^\r]*\r\n/g;
const TURN_END = /▪ /;

/** What the maestro has asked the person. Without choices, any answer will do. */
export interface Decision {
  question: string;
  choices: readonly string[];
}

/** While the person is asked something, their question stays the last thing in the pane. */
export const keepQuestionLast = (text: string, decision: Decision | null | undefined): string => {
  if (!decision) return text;
  const kept = text.replace(AFTERWORD, '');
  if (!TURN_END.test(text)) return kept;
  const lines = [`? ${decision.question}`, ...decision.choices.map((choice, at) => `  ${at + 1}. ${choice}`)];
  return `${kept}${NEWLINE}${paint('amber', linesOf(lines.join('\n')))}${NEWLINE}`;
};
