import { useEffect, useRef } from 'react';

const INTERACTIVE = 'button, a, input, textarea, select, [contenteditable], [role="button"]';

interface StepActions {
  next: () => void;
  back: () => void;
  /** Escape. */
  end: () => void;
}

/** Goes through steps by the keyboard, wherever the focus is. On a button, Enter presses that button instead. */
export const useStepKeys = (active: boolean, actions: StepActions): void => {
  const latest = useRef(actions);
  useEffect(() => {
    latest.current = actions;
  });
  useEffect(() => {
    if (!active) return;
    const onKeyDown = (event: KeyboardEvent) => {
      const { next, back, end } = latest.current;
      const onControl = event.target instanceof Element && event.target.closest(INTERACTIVE) !== null;
      const act =
        event.key === 'Escape'
          ? end
          : event.key === 'ArrowRight' || (event.key === 'Enter' && !onControl)
            ? next
            : event.key === 'ArrowLeft'
              ? back
              : null;
      if (!act) return;
      event.preventDefault();
      event.stopPropagation(); // an agent's terminal below must not get it
      act();
    };
    addEventListener('keydown', onKeyDown, { capture: true });
    return () => removeEventListener('keydown', onKeyDown, { capture: true });
  }, [active]);
};
