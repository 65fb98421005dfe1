import { isTerminalReport } from '@halvek/shared/terminalReport';
import { type Backlog, type Pump, WRITE_CHUNK_SIZE } from './pump.ts';
import { beyond, INITIAL_REPLAY_CAP, keepEnd, mergeReplay, type OutputChunk } from './replay.ts';

/** The most that waits for a terminal. It keeps 5,000 lines; with 200 characters each, that is all of them. */
const WAITING_CAP = 1_000_000;

export interface ReplayGateOptions {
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
  let waiting = '';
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
    hasText: () => waiting !== '',
    writeNext: (taken) => {
      const isOld = old > 0;
      const piece = waiting.slice(0, isOld ? Math.min(old, WRITE_CHUNK_SIZE) : WRITE_CHUNK_SIZE);
      waiting = waiting.slice(piece.length);
      if (isOld) old -= piece.length;
      writePiece(piece, isOld, taken);
    },
  };

  const print = (text: string) => {
    if (text === '' || state === 'stopped') return;
    const keepsUp = state === 'active' && waiting === '' && underway + text.length <= WRITE_CHUNK_SIZE;
    if (keepsUp) return writePiece(text, false);
    waiting += text;
    if (waiting.length > 2 * WAITING_CAP) {
      const live = waiting.length - old;
      waiting = keepEnd(waiting, WAITING_CAP);
      old = Math.max(0, waiting.length - live);
    }
    if (state === 'active') pump.add(backlog);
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
      waiting = text;
      if (state === 'active' && waiting) pump.add(backlog);
    },

    setActive: (active: boolean): void => {
      if (state === 'stopped' || active === (state === 'active')) return;
      if (active) {
        if (state === 'paused') old = waiting.length;
        state = 'active';
        if (waiting) pump.add(backlog);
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
      waiting = '';
      pump.remove(backlog);
    },
  };
};
