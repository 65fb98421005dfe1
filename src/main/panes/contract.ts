import type { Pane } from '@halvek/shared/domain/pane';
import type { PaneEvent, PromptKind } from '@halvek/shared/domain/paneEvent';

/** Where an engine reports everything that happens to its panes. */
export type PaneSink = (event: PaneEvent) => void;

/** The question that a pane's program waits on. */
export interface PendingPrompt {
  question: string;
  /** In screen order; empty for free text and passwords. */
  choices: string[];
  /** What to type for each choice, when that is not its number and Enter. */
  keys?: string[];
  kind: PromptKind;
  /** Nothing is asked: a limit or a refused login has stopped the agent, and its input line takes the next prompt. */
  isNotice?: true;
  /** A usage limit is reached: once it is reset, the agent may go on without an answer. */
  isLimit?: true;
}

/** What became of a prompt. Only "taken" means that the program has it. */
export type Delivery =
  /** The program has shown that it has it. */
  | 'taken'
  /**
   * It asks something, or the person has left a view open: it hears no prompt before the answer, see `pendingPrompt`.
   * So too after a limit or a refused login, for a prompt that may not interrupt. Nothing was typed.
   */
  | 'asks'
  /** It works and may not be interrupted, or nothing may begin now. Nothing was typed. */
  | 'busy'
  /** It did not take the prompt, was interrupted before it had, or has ended. Nothing is left in its input line. */
  | 'takenBack';

/** What became of an answer to a question. */
export type AnswerResult =
  /** The program has gone on from the question. */
  | 'taken'
  /** Nothing was typed: it asks nothing, or takes no such answer. */
  | 'refused'
  /** Nothing was typed: what the person has begun to type there could not be set aside. */
  | 'inTheWay'
  /** It was typed, but the program still asks the same. */
  | 'ignored';

export interface SendOptions {
  /** Whether an agent at work is stopped, so that it hears the prompt now. By default it is. */
  mayInterrupt?: boolean;
  /** Asked anew until the prompt is typed, which can take minutes: its mission may be paused meanwhile. */
  mayBegin?: () => boolean;
  /** What the agent should know first. Claude is told that such a text was pasted, and the prompt then follows it. */
  background?: string;
  /** A browser goes to the address as it does for the person, who is there to answer it. By default an agent sends it. */
  byPerson?: boolean;
}

/** An engine: it runs the panes of one kind. */
export interface PaneService {
  /** Starts a pane and hands it out. When it fails, nothing of the pane is left. */
  create(pane: Pane): Promise<RunningPane>;
  /** For a pane that is on the screen already: it stays, and says itself why it did not start. */
  showFailure?(pane: Pane, error: Error): RunningPane;
}

/**
 * One pane, until it is closed. An engine leaves out what its panes can't do: `PaneRouter` has an answer for all that is
 * missing, and for panes that don't run.
 */
export interface RunningPane {
  /** The last output, oldest first. It ends where the next "data" event goes on. */
  readonly scrollback: string;
  /** Switches the terminal modes that the output before the scrollback has switched. */
  readonly droppedModes?: string;
  /** What its terminal shows and has shown, as plain lines; null for a pane that keeps no screen. */
  readonly screenText?: string | null;
  /** All that its agent has said since the last prompt, of which the screen may show only the end. */
  lastAnswer?(): Promise<string>;
  /** Hands over one whole turn of the user. */
  send?(prompt: string, options?: SendOptions): Promise<Delivery>;
  /** Why the last prompt was not taken, in a few words for the maestro; null when it was. */
  readonly whyRefused?: string | null;
  /** The same for the person, where it tells them what to do. */
  readonly whyNotSent?: string | undefined;
  /** Raw keystrokes of the terminal on screen. */
  write?(data: string): void;
  readonly pending?: PendingPrompt | null;
  /** Answers the pending question with a choice, counted from 1, or with a text. */
  answer?(choice: number | null, text: string | null): Promise<AnswerResult>;
  /** Types a password, only into a pane that waits for one. It is neither shown nor logged. */
  sendSecret?(secret: string): Promise<boolean>;
  /**
   * Stops the current turn, and answers once the work has stopped. For as long as `mustRest` says so, an agent that does
   * not stop is ended, and one that begins by itself, as when a command in its background ends, is stopped again. Where the
   * person has something open or half typed that is in the way, the pane says so, and the agent is stopped later.
   */
  interrupt?(mustRest?: () => boolean): Promise<boolean>;
  /** Whether the person would lose what they have typed there. */
  holdsText?(): Promise<boolean>;
  resize?(cols: number, rows: number): void;
  /** Once the pane's program has drawn its first screen. */
  readonly ready?: Promise<void>;
  /** The root process. */
  readonly pid?: number | null | undefined;
  /** While the window can't keep up with a program, it waits when it prints, as in any terminal. */
  pause?(): void;
  resume?(): void;
  /** `withApp`: since the whole app ends. */
  close?(withApp: boolean): Promise<void>;
}

/** Whether a pane that sleeps may start its program now. */
export type WakeGate = (pane: Pane) => Promise<boolean> | boolean;

export interface PanePid {
  paneId: string;
  pid: number;
}
