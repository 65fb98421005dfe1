import { useEffect, useState } from 'react';

const isLost = () => document.activeElement === document.body;

/** For what lies over or beside a view: at its end, the focus that was in it goes back to where it came from. */
export const useReturnFocus = (): void => {
  const [before] = useState(() => document.activeElement as (Element & HTMLOrSVGElement) | null);
  useEffect(
    () => () => {
      if (isLost() && before?.isConnected) before.focus();
    },
    [before],
  );
};

/** A `ref` for what takes the place of a view: the button that was pressed is gone, and the focus with it. */
export const takeLostFocus = (element: HTMLElement | null): void => {
  if (element && isLost()) element.focus();
};
