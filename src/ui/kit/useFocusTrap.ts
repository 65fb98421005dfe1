import { type RefObject, useEffect, useRef } from 'react';
import { isTopLayer, openLayer } from './layers.ts';

export const FOCUSABLE = 'button, [href], input, select, textarea, [tabindex]:not([tabindex="-1"])';

const focusable = (container: HTMLElement): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => !element.hasAttribute('disabled') && element.tabIndex !== -1 && element.checkVisibility?.() !== false,
  );

/** Keeps the focus inside a dialog: Tab goes round in there, and Escape calls `onEscape`. */
export const useFocusTrap = (container: RefObject<HTMLElement | null>, active: boolean, onEscape: () => void): void => {
  const escape = useRef(onEscape);
  useEffect(() => {
    escape.current = onEscape;
  });
  useEffect(() => {
    const element = container.current;
    if (!active || !element) return;
    if (!element.contains(document.activeElement)) (focusable(element)[0] ?? element).focus();

    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key === 'Escape') {
        event.preventDefault();
        event.stopPropagation(); // it closes this one thing, not also what lies below
        escape.current();
      }
      if (event.key !== 'Tab') return;
      const elements = focusable(element);
      if (elements.length === 0) elements.push(element);
      const [from, to] = event.shiftKey ? [elements[0], elements.at(-1)] : [elements.at(-1), elements[0]];
      const at = document.activeElement;
      const before = event.shiftKey && at === element; // the dialog itself, pressed on its text
      if (element.contains(at) && at !== from && !before) return;
      event.preventDefault();
      to?.focus();
    };
    // A button that was pressed and is disabled now has lost the focus to the page.
    const onLostKey = (event: KeyboardEvent) => {
      if (event.target === document.body && isTopLayer(escape)) onKeyDown(event);
    };
    const closeLayer = openLayer(escape);
    element.addEventListener('keydown', onKeyDown);
    document.addEventListener('keydown', onLostKey);
    return () => {
      closeLayer();
      element.removeEventListener('keydown', onKeyDown);
      document.removeEventListener('keydown', onLostKey);
    };
  }, [container, active]);
};
