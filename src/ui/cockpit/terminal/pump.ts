/**
 * Terminals take text in slices of 12 ms, each by itself. Nine that catch up at once fill whole frames: 183 ms long ones
 * were measured. So one pump for all lets them take turns: the text is shown as fast, and no frame waits for more than
 * one of them.
 */

/** The largest piece of text that a terminal gets at once. */
export const WRITE_CHUNK_SIZE = 8_000;
/** About 4 ms of work. */
const PIECES_PER_TURN = 8;

export interface Backlog {
  isFocused: () => boolean;
  hasText: () => boolean;
  /** Writes the next piece, and calls `taken` when the terminal has it. */
  writeNext: (taken: () => void) => void;
}

export class Pump {
  /** The one that was served last stands at the end. */
  private readonly waiting = new Set<Backlog>();
  private turn: { backlog: Backlog; piecesLeft: number } | undefined;
  private last: Backlog | undefined;

  add(backlog: Backlog): void {
    this.waiting.add(backlog);
    if (!this.turn) this.beginTurn();
  }

  remove(backlog: Backlog): void {
    this.waiting.delete(backlog);
    if (this.turn?.backlog === backlog) this.beginTurn();
  }

  /** The focused one gets every other turn. */
  private beginTurn() {
    const [first, ...others] = this.waiting;
    const focused = others.find((backlog) => backlog.isFocused() && backlog !== this.last);
    const backlog = focused ?? first;
    this.turn = backlog && { backlog, piecesLeft: PIECES_PER_TURN };
    if (!backlog) return;
    this.last = backlog;
    this.waiting.delete(backlog);
    this.waiting.add(backlog);
    this.writeNext();
  }

  private writeNext() {
    const turn = this.turn!;
    if (!turn.backlog.hasText()) return this.remove(turn.backlog);
    if (turn.piecesLeft-- === 0) return this.beginTurn();
    turn.backlog.writeNext(() => {
      if (this.turn === turn) this.writeNext(); // else it was hidden meanwhile
    });
  }
}
