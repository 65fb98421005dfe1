/** The file of answers that stands in for the decision service while developing. */
import { readFileSync } from 'node:fs';
import { objectOf } from '../../common/jsonFields.ts';
import type { OvixAnswers, OvixUsage } from '../protocol.ts';

export interface FakeOvixTurn {
  /** A pattern that is searched, in any case, in the state as it would be sent. */
  when?: string;
  /** Questions that must all be asked. */
  whenQuestions?: readonly string[];
  /** Without it, the turn serves one ask. */
  repeat?: boolean;
  outcome?: 'answer' | 'timeout' | 'unavailable' | 'malformed';
  /** The code for the outcome "unavailable". */
  code?: string;
  /** In the caller's own labels. */
  answers?: OvixAnswers;
  model?: string;
  usage?: OvixUsage;
  upstreamMs?: number;
}

export interface FakeOvixScript {
  /** The first that fits is taken. */
  turns: readonly (FakeOvixTurn | null)[];
  /** For every ask that none fits. */
  fallback?: FakeOvixTurn;
  delayMs?: number;
}

export const patternOf = (turn: FakeOvixTurn | null): RegExp => new RegExp(turn?.when ?? '', 'i');

export const loadFakeOvixScript = (path: string): FakeOvixScript => {
  const script: FakeOvixScript = JSON.parse(readFileSync(path, 'utf8'));
  const message = `EVU_OVIX_SCRIPT: ${path} is not a Ovix script ({ turns: [ … ] }).`;
  if (!Array.isArray(objectOf(script).turns)) throw new Error(message);
  try {
    script.turns.forEach(patternOf);
  } catch (cause) {
    throw new Error(`${message} ${String(cause)}`, { cause });
  }
  return script;
};
