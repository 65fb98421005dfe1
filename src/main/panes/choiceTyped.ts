import { isMenu } from './agentScreen.ts';
import type { PendingPrompt } from './contract.ts';
import { MOST_CHOICES } from './typist.ts';

export const firstNumberOf = (asked: PendingPrompt): number => (isMenu(asked) && asked.firstNumber) || 1;

/**
 * The choice that the person means by a number, counted from 1; null for an answer in own words. No menu counts as far as a
 * port or an amount goes, which can be what a choice says.
 */
export const choiceTyped = (asked: PendingPrompt, text: string): number | null => {
  if (asked.choices.length === 0 || !/^\d{1,3}$/.test(text)) return null;
  if (Number(text) <= MOST_CHOICES) return Number(text) - firstNumberOf(asked) + 1;
  return asked.choices.findIndex((choice) => choice.split(' ')[0] === text) + 1 || null;
};
