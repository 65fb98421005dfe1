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
  /** A usage limit is reached: once it is reset, the agent may go on without an answer. */
  isLimit?: true;
}

/** What became of a prompt. Only "taken" means that the program has it. */
export type Delivery =
  /** The program has shown that it has it. */
  | 'taken'
  /**
   * It asks something, or the person has left a view open: it hears no prompt before the answer, see `pendingPrompt`.
   * Nothing was typed.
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

/**
 * An engine that runs panes, and the router to all of them. An id that the engine does not hold is never an error: the
 * answer is then false, "takenBack", "refused", "", null or nothing at all. So it is when an optional operation is absent.
 */
export interface PaneService {
  /** Starts the pane. Engines read the record; the input is what was asked for. */
  create(input: unknown, pane: Pane): Promise<void>;
  /** Hands over one whole turn of the user. */
  send(paneId: string, prompt: string, options?: SendOptions): Promise<Delivery>;
  /** Why the last prompt was not taken, in a few words for the maestro; null when it was. */
  whyRefused?(paneId: string): string | null;
  /** Raw keystrokes of the terminal on screen. */
  write(paneId: string, data: string): void;
  /** Types a password, only into a pane that waits for one. It is neither shown nor logged. */
  sendSecret?(paneId: string, secret: string): Promise<boolean>;
  /**
   * Stops the current turn, and answers once the work has stopped. An agent that does not stop is ended. One that begins
   * by itself, as when a command in its background ends, is stopped again for as long as `mustRest` says so. Where the
   * person has something open or half typed that is in the way, the pane says so, and the agent is stopped later.
   */
  interrupt(paneId: string, mustRest?: () => boolean): Promise<boolean>;
  /** Whether the person would lose what they have typed there. */
  holdsText?(paneId: string): Promise<boolean>;
  close(paneId: string): Promise<void>;
  closeAll(): Promise<void>;
  /** The last output, oldest first. It ends where the next "data" event goes on. */
  scrollback(paneId: string): string;
  /** Switches the terminal modes that the output before the scrollback has switched. */
  droppedModes?(paneId: string): string;
  /** What its terminal shows and has shown, as plain lines; null for a pane that keeps no screen. */
  screenText?(paneId: string): string | null;
  /** All that its agent has said since the last prompt, of which the screen may show only the end. */
  lastAnswer?(paneId: string): Promise<string>;
  resize?(paneId: string, cols: number, rows: number): void;
  pendingPrompt?(paneId: string): PendingPrompt | null;
  /** Answers the pending question with a choice, counted from 1, or with a text. */
  answer?(paneId: string, choice: number | null, text: string | null): Promise<AnswerResult>;
  /** Waits until the pane's program has drawn its first screen. */
  whenReady?(paneId: string): Promise<void>;
  /** The root process of every living pane that has one. */
  panePids(): PanePid[];
  /** Brings back a pane of an earlier run, which the user sees already. Without this, it is created anew. */
  restore?(input: unknown, pane: Pane): Promise<void>;
  /** Only on the router: asked before a sleeping pane starts its program. */
  setWakeGate?(gate: WakeGate): void;
}

/** Whether a pane that sleeps may start its program now. */
export type WakeGate = (pane: Pane) => Promise<boolean> | boolean;

export interface PanePid {
  paneId: string;
  pid: number;
}
