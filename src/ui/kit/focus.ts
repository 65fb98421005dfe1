import { type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import { FOCUSABLE } from './useFocusTrap.ts';

const isLost = () => document.activeElement === document.body;

/** From a row's button up to the list that holds the row. */
const LEVELS_TO_LIST = 6;

/**
 * For what lies over or beside a view: at its end, the focus that was in it goes back to where it came from. Should that
 * be a row which has been deleted meanwhile, it goes to the first of those left.
 */
export const useReturnFocus = (): void => {
  const [path] = useState(() => {
    const elements: Element[] = [];
    for (let at = document.activeElement; at && elements.length < LEVELS_TO_LIST; at = at.parentElement)
      elements.push(at);
    return elements;
  });
  useEffect(
    () => () => {
      if (!isLost()) return;
      const left = path.find(({ isConnected }) => isConnected);
      const target = left === path[0] ? left : left?.querySelector(FOCUSABLE);
      (target as HTMLElement | null | undefined)?.focus();
    },
    [path],
  );
};

/** For a row that can be deleted: the row after it, or else the one before, takes over the focus that is in it. */
export const useHandOnFocus = (row: RefObject<HTMLElement | null>): void =>
  useLayoutEffect(() => {
    const element = row.current!;
    return () => {
      if (!element.contains(document.activeElement)) return;
      const neighbour = element.nextElementSibling ?? element.previousElementSibling; // it still stands among them
      neighbour?.querySelector<HTMLElement>(FOCUSABLE)?.focus();
    };
  }, [row]);

/** A `ref` for what takes the place of a view: the button that was pressed is gone, and the focus with it. */
export const takeLostFocus = (element: HTMLElement | null): void => {
  if (element && isLost()) element.focus();
};

/** For a field that comes with a text begun before: the next words would else stand in front of it. */
export const goToEnd = (field: HTMLInputElement | HTMLTextAreaElement | null): void =>
  field?.setSelectionRange(field.value.length, field.value.length);
