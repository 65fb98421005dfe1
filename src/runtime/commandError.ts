type Reason =
  /** The page has been closed, or the browser has ended. */
  | 'gone'
  | 'crashed'
  /** The page has gone to another document, and the command was for the old one. */
  | 'movedOn'
  | 'refused';

/** Why the browser has not carried out a command. */
export class CommandError extends Error {
  readonly command: string;
  readonly reason: Reason;

  constructor(command: string, reason: Reason, words: string) {
    super(`${words} (${command})`);
    this.command = command;
    this.reason = reason;
  }
}

/** The browser has no codes for its refusals. */
const MOVED_ON =
  /^(Cannot find context|Execution context was destroyed|Inspected target navigated|No frame for given id)/;

/** The browser itself is asked about a window that has just closed. */
const GONE = /^(No target with given id|Browser window not found)/;

export const refusal = (command: string, words: string) =>
  new CommandError(command, MOVED_ON.test(words) ? 'movedOn' : GONE.test(words) ? 'gone' : 'refused', words);

/** For what matters only to the page as it was: that it is no longer there is no fault, all else is told. */
export const ignoreGone = (error: unknown): void => {
  if (!(error instanceof CommandError) || error.reason === 'refused') console.warn('[browser]', error);
};
