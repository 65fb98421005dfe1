import { isMenu, type Menu } from './agentScreen.ts';
import type { PendingPrompt } from './contract.ts';
import { hasTicks, MOST_CHOICES } from './typist.ts';

export const firstNumberOf = (asked: PendingPrompt): number => (isMenu(asked) && asked.firstNumber) || 1;

/**
 * The choice that the person means by a number, counted from 1; null for an answer in own words. What no choice has for its
 * number, such as a port or an amount, can be what one says.
 */
export const choiceTyped = (asked: PendingPrompt, text: string): number | null => {
  const { choices } = asked;
  if (choices.length === 0 || !/^\d+$/.test(text)) return null;
  const choice = Number(text) - firstNumberOf(asked) + 1;
  if (choice <= choices.length) return choice;
  const said = choices.findIndex((words) => words.split(' ')[0] === text) + 1;
  return said || (Number(text) <= MOST_CHOICES ? choice : null);
};

/** The places of the choices that "1, 3" means where several can be ticked; null for any other text. */
export const ticksTyped = (asked: Menu, text: string): number[] | null => {
  if (!hasTicks(asked) || !/^\d(?:(?: *[,;&+] *| +(?:and |e )?)\d)+$/.test(text)) return null;
  const places = [...new Set(text.match(/\d/g))].map((digit) => Number(digit) - asked.firstNumber!);
  return places.every((place) => /^\[ \] (?!Type something)/.test(asked.choices[place] ?? '')) ? places : null;
};
