import { isMenu } from './agentScreen.ts';
import type { PendingPrompt } from './contract.ts';

export const firstNumberOf = (asked: PendingPrompt): number => (isMenu(asked) && asked.firstNumber) || 1;

/** The choice that the person means by a number, counted from 1; null for an answer in own words. */
export const choiceTyped = (asked: PendingPrompt, text: string): number | null =>
  asked.choices.length > 0 && /^\d{1,3}$/.test(text) ? Number(text) - firstNumberOf(asked) + 1 : null;
