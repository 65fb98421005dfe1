import type { KeyboardEvent } from 'react';

const steps: Readonly<Record<string, (index: number, last: number) => number>> = {
  ArrowDown: (index, last) => (index === last ? 0 : index + 1),
  ArrowRight: (index, last) => (index === last ? 0 : index + 1),
  ArrowUp: (index, last) => (index <= 0 ? last : index - 1),
  ArrowLeft: (index, last) => (index <= 0 ? last : index - 1),
  Home: () => 0,
  End: (_, last) => last,
};

/** Moves the focus among the buttons of a group, which is one stop for Tab. Returns the button it went to. */
export const moveByArrowKeys = (event: KeyboardEvent<HTMLElement>): HTMLButtonElement | undefined => {
  const step = Object.hasOwn(steps, event.key) ? steps[event.key] : undefined;
  if (!step) return undefined;
  const buttons = [...event.currentTarget.querySelectorAll<HTMLButtonElement>('button:not(:disabled)')];
  const target = buttons[step(buttons.indexOf(document.activeElement as HTMLButtonElement), buttons.length - 1)];
  event.preventDefault();
  target?.focus();
  return target;
};

/** For a list of places to go to: the focus moves up and down without choosing, and stops at both ends. */
export const moveAlongList = (event: KeyboardEvent<HTMLElement>): void => {
  const items = [...event.currentTarget.querySelectorAll('button')];
  const at = items.findIndex((item) => item === event.target);
  const to = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: items.length - 1 }[event.key];
  if (to === undefined) return;
  event.preventDefault();
  items[to]?.focus();
};
