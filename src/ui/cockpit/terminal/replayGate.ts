import { isTerminalReport } from '@halvek/shared/terminalReport';
import { onNextBeat } from '../../kit/beat.ts';
import { type Backlog, type Pump, WRITE_CHUNK_SIZE } from './pump.ts';
import { beyond, INITIAL_REPLAY_CAP, keepEnd, mergeReplay, type OutputChunk } from './replay.ts';
import { WaitingText } from './waitingText.ts';

/** The most that waits for a terminal. It keeps 5,000 lines; with 200 characters each, that is all of them. */
const WAITING_CAP = 1_000_000;

/** A program that asks the terminal for its type, its colours or the cursor's place may wait only some milliseconds. */
// oxlint-disable-next-line no-control-regex -- escape sequences begin with one
const QUESTION = /\x1b(?:\[[>?]?\d*[cn]|\]\d+;\?)/;

interface ReplayGateOptions {
  /** Gives text to the terminal, and calls `taken` when it has been worked off. */
  write: (text: string, taken: () => void) => void;
  pump: Pump;
  isFocused: () => boolean;
  /** The program has just started: its first questions to the terminal are still open. */
  isNew: boolean;
}

export type ReplayGate = ReturnType<typeof createReplayGate>;

/**
 * Stands between a pane's output and its terminal. It first lets through what was printed before, then what is printed
 * live, and holds everything back while the terminal can't be seen.
 */
export const createReplayGate = ({ write, pump, isFocused, isNew }: ReplayGateOptions) => {
  let queued: OutputChunk[] | null = []; // until the earlier output is here
  let cursor = 0;
  let state: 'new' | 'active' | 'paused' | 'stopped' = 'new';
  let waiting = new WaitingText();
  /** How much of `waiting`, from its start, was printed a while ago. */
  let old = 0;
  let oldUnderway = 0;
  let underway = 0;

  const writePiece = (text: string, isOld: boolean, taken?: () => void) => {
    underway += text.length;
    if (isOld) oldUnderway += 1;
    write(text, () => {
      underway -= text.length;
      if (isOld) oldUnderway -= 1;
      taken?.();
    });
  };

  const backlog: Backlog = {
    isFocused,
    hasText: () => waiting.length > 0,
    writeNext: (taken) => {
      const isOld = old > 0;
      const piece = waiting.take(isOld ? Math.min(old, WRITE_CHUNK_SIZE) : WRITE_CHUNK_SIZE);
      if (isOld) old -= piece.length;
      writePiece(piece, isOld, taken);
    },
  };

  const keepsUp = () => old === 0 && underway + waiting.length <= WRITE_CHUNK_SIZE;

  const writeWaiting = () => {
    if (state !== 'active' || waiting.length === 0) return;
    if (keepsUp()) writePiece(waiting.take(WRITE_CHUNK_SIZE), false);
    else pump.add(backlog);
  };

  const print = (text: string) => {
    if (text === '' || state === 'stopped') return;
    waiting.add(text);
    if (waiting.length > 2 * WAITING_CAP) {
      const live = waiting.length - old;
      waiting.keepEnd(WAITING_CAP);
      old = Math.max(0, waiting.length - live);
    }
    // Terminals that are only watched draw together. A backlog does not wait for that.
    if (state === 'active' && keepsUp() && !isFocused() && !QUESTION.test(text)) onNextBeat(writeWaiting);
    else writeWaiting();
  };

  return {
    push: (text: string, offset?: number): void => {
      if (queued) {
        queued.push({ text, offset });
        return;
      }
      const news = beyond(cursor, { text, offset });
      if (news && offset !== undefined) cursor = offset + text.length;
      print(news);
    },

    /** Takes the earlier output, which counts up to `end`. */
    settle: (data: string, end: number): void => {
      const replay = mergeReplay(data, end, queued ?? []);
      queued = null;
      cursor = replay.cursor;
      const text = keepEnd(replay.text, INITIAL_REPLAY_CAP);
      if (!isNew) old = Math.max(0, text.length - (replay.text.length - data.length));
      waiting.add(text);
      if (state === 'active' && text) pump.add(backlog);
    },

    setActive: (active: boolean): void => {
      if (state === 'stopped' || active === (state === 'active')) return;
      if (active) {
        if (state === 'paused') old = waiting.length;
        state = 'active';
        if (waiting.length > 0) pump.add(backlog);
      } else {
        state = 'paused';
        pump.remove(backlog);
      }
    },

    /**
     * Whether the program should not get this. A terminal answers the questions in what it shows: its type, the cursor's
     * place. In old output they were answered long ago, and a second answer would be typed into the program.
     */
    isLateAnswer: (data: string): boolean => oldUnderway > 0 && isTerminalReport(data),

    stop: (): void => {
      state = 'stopped';
      waiting = new WaitingText();
      pump.remove(backlog);
    },
  };
};
