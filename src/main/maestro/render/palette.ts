/** What the colours of a maestro's pane mean. */
export const PALETTE = {
  reset: '\x1b[0m',
  /** Details, tools of other servers, lines that are no events. */
  dim: '\x1b[38;5;245m',
  /** The maestro's prose. */
  white: '\x1b[38;5;255m',
  /** The start of a session, the end of a turn, notices. */
  amber: '\x1b[38;5;214m',
  green: '\x1b[38;5;41m',
  /** A call of one of our own tools. */
  cyan: '\x1b[38;5;44m',
  red: '\x1b[38;5;203m',
} as const;

type Colour = Exclude<keyof typeof PALETTE, 'reset'>;

/** A coloured span. */
export const paint = (colour: Colour, text: string): string => `${PALETTE[colour]}${text}${PALETTE.reset}`;

export const NEWLINE = '\r\n';
