import { useState } from 'react';

interface TwoClicks<T> {
  armed: boolean;
  /** Gives what `act` does, or nothing when it has only armed it. */
  press: (event: Pick<MouseEvent, 'detail'>) => T | undefined;
  /** For what calls it off, such as `onBlur` or `onPointerLeave`. */
  disarm: () => void;
}

/** A deletion that asks by its own button: the first press arms it, the second one runs `act`. */
export const useTwoClicks = <T>(act: () => T): TwoClicks<T> => {
  const [armed, setArmed] = useState(false);
  return {
    armed,
    press: ({ detail: clicks }) => {
      if (armed && clicks > 1) return undefined; // the second of a double click answers a question that nobody has read
      setArmed(!armed);
      return armed ? act() : undefined;
    },
    disarm: () => setArmed(false),
  };
};
