/** A person who has typed this lately is still typing, and agents wait for them. */
export const TYPING_PAUSE_MS = 3000;
export const TYPING_MAX_WAIT_MS = 60_000;
