import type { HalvekCommand, HalvekContext } from '@halvek/shared/ipc/halvek';
import { type Lang, type PhraseKey, say } from '../phrases.ts';
import type { Choice } from './choice.ts';
import type { Sentence } from './text.ts';

export interface Clause extends Sentence {
  lang: Lang;
  ctx: HalvekContext;
}

/** Without a command it is a refusal, and the phrase says why. */
export interface Answer {
  command: HalvekCommand | null;
  phrase: string;
  /** The phrase asks the person something, so nobody else is to answer the sentence. */
  isQuestion?: true;
  /** What is asked is which of these. */
  choice?: Choice;
  /** Close to what was said, but not the same: the person confirms it first. */
  isGuess?: boolean;
}

/** null: the clause is not this rule's sentence. */
export type Rule = (clause: Clause) => Answer | null;

export const hit = (
  { lang }: Clause,
  command: HalvekCommand | null,
  key: PhraseKey,
  vars?: Record<string, string>,
): Answer => ({
  command,
  phrase: say(lang, key, vars),
});
export const refusal = (clause: Clause, key: PhraseKey, vars?: Record<string, string>) => hit(clause, null, key, vars);
