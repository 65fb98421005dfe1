import { useState } from 'react';

export interface TwoClicks {
  armed: boolean;
  press: () => void;
  /** For what calls it off, such as `onBlur` or `onPointerLeave`. */
  disarm: () => void;
}

/** A deletion that asks by its own button: the first press arms it, the second one runs `act`. */
export const useTwoClicks = (act: () => void): TwoClicks => {
  const [armed, setArmed] = useState(false);
  return {
    armed,
    press: () => {
      setArmed(!armed);
      if (armed) act();
    },
    disarm: () => setArmed(false),
  };
};
