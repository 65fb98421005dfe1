import { diffLines, type DiffLine } from '../common/diffLines.ts';

/** The end is what is new; a comparison of a thousand lines would take 14 ms. */
const MAX_LINES = 200;

const linesOf = (screen: string) =>
  screen
    .split('\n')
    .filter((line) => line.trim())
    .slice(-MAX_LINES);

const pick = (kind: DiffLine['kind'], before: readonly string[], after: readonly string[]) =>
  diffLines(before, after).flatMap((line) => (line.kind === kind ? line.text : []));

/**
 * Tells an agent's screen as text that only grows, for whoever reads output line by line. The agents draw by cursor moves,
 * turn spinners and let sentences grow: so a line is told once it has stood still from one look to the next.
 */
export class ScreenReader {
  #seen: string[];
  #told: string[];
  /** Something may stand still by the next look. */
  isMoving = false;

  /** What is on the screen already is not told. */
  constructor(screen: string) {
    this.#seen = this.#told = linesOf(screen);
  }

  read(screen: string): string {
    const lines = linesOf(screen);
    const still = pick('same', this.#seen, lines);
    const news = pick('add', this.#told, still);
    this.isMoving = still.length < lines.length;
    this.#seen = lines;
    this.#told = still;
    return news.map((line) => `${line}\n`).join('');
  }
}
