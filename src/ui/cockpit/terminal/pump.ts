/**
 * Terminals take text in slices of 12 ms. Nine of them that catch up at once fill whole frames: 183 ms long ones were
 * measured. So one pump for all hands out the text that has piled up, a little in each frame: 33 ms, and done after
 * 0.5 s.
 */

/** The largest piece of text that a terminal gets at once. */
export const WRITE_CHUNK_SIZE = 8_000;
const PIECES_PER_FRAME = 6;
const PIECES_FOR_ONE = 4; // so that one endless output doesn't hold up the others

export interface Backlog {
  isFocused: () => boolean;
  hasText: () => boolean;
  /** Writes the next piece, and calls `taken` when the terminal has it. */
  writeNext: (taken: () => void) => void;
}

export class Pump {
  /** Those that have text, in their turn, with the number of pieces that each terminal still has to take. */
  private readonly waiting = new Map<Backlog, number>();
  private scheduled = false;

  add(backlog: Backlog): void {
    if (!this.waiting.has(backlog)) this.waiting.set(backlog, 0);
    this.schedule();
  }

  remove(backlog: Backlog): void {
    this.waiting.delete(backlog);
    this.schedule();
  }

  private schedule() {
    if (this.scheduled || this.waiting.size === 0 || [...this.waiting.values()].some((pieces) => pieces > 0)) return;
    this.scheduled = true;
    requestAnimationFrame(() => {
      this.scheduled = false;
      this.handOut();
    });
  }

  private handOut() {
    const inTurn = [...this.waiting.keys()].sort((a, b) => Number(b.isFocused()) - Number(a.isFocused()));
    let left = PIECES_PER_FRAME;
    for (const backlog of inTurn) {
      if (left === 0) break;
      this.waiting.delete(backlog); // its next turn comes after the others
      this.waiting.set(backlog, 0);
      for (let pieces = PIECES_FOR_ONE; pieces > 0 && left > 0 && backlog.hasText(); pieces--, left--) {
        this.count(backlog, 1);
        backlog.writeNext(() => this.count(backlog, -1));
      }
    }
  }

  private count(backlog: Backlog, change: 1 | -1) {
    const pieces = (this.waiting.get(backlog) ?? 0) + change;
    if (!this.waiting.has(backlog) || pieces < 0) return; // it was paused since
    if (pieces > 0 || backlog.hasText()) this.waiting.set(backlog, pieces);
    else this.waiting.delete(backlog);
    if (change < 0) this.schedule();
  }
}
