import type { WebPageScan } from './browser/scan.ts';
import { WITHHELD_BOX } from './browser/scripts.ts';
import { steady } from './elementWindows.ts';

type Page = Pick<WebPageScan, 'document' | 'text' | 'elements' | 'captions' | 'lists'>;

/** A new page has thousands, and each is looked through for the names of its controls. */
const MAX_LINES = 300;

const linesOf = ({ text }: Pick<Page, 'text'>): string[] =>
  text
    .replaceAll(WITHHELD_BOX, '')
    .split('\n')
    .map((line) => line.replace(/\s+/g, ' ').trim());

const wordsOf = (page: Pick<Page, 'text'>) => new Set(linesOf(page).map((line) => line.replace(/\d+/g, '')));
/** Something has come, and nothing has gone: many a banner or feed shows other words now and then. Nor do numbers count. */
export const saysMore = (page: Pick<Page, 'text'>, before: Pick<Page, 'text'>): boolean => {
  const [now, then] = [wordsOf(page), wordsOf(before)];
  return now.size > then.size && then.isSubsetOf(now);
};

/** Without what the list of its controls says already. */
const besidesControls = (lines: string[], { elements, captions, lists }: Page): string[] => {
  const told = [elements.map(({ name }) => name), captions.map(({ text }) => text), lists.map(({ chosen }) => chosen)];
  const names = new Set(told.flat(2).filter((name) => /\D/.test(name))); // "3" may also be a count
  const longestFirst = [...names].filter((name) => /\p{L}/u.test(name)).sort((a, b) => b.length - a.length);
  const restOf = (line: string) => longestFirst.reduce((rest, name) => rest.replaceAll(name, ' '), line);
  return lines
    .filter((line) => !names.has(line))
    .slice(0, MAX_LINES)
    .filter((line) => /[\p{L}\p{N}]/u.test(restOf(line)));
};

/**
 * What a page says to an act: "Name is required", a total, "Order 123 received". No list of controls has it, and another load
 * of the page would not show it any more.
 */
export class NewText {
  /** What each bot knows of the page of each account. */
  readonly #known = new Map<string, { document: number; lines: Set<string> }>();

  /** What has gone since then is new when it comes again: "Added to the cart". */
  forgetGone(who: string, page: Page): void {
    const now = new Set(linesOf(page).map(steady));
    const known = this.#known.get(who);
    if (known) known.lines = known.lines.intersection(now);
  }

  /** It reads the page by another tool. */
  noteOpened(who: string, page: Page): void {
    this.#known.set(who, { document: page.document, lines: new Set(linesOf(page).map(steady)) });
  }

  /** What is new since the bot was told last, or opened the page. */
  take(who: string, page: Page): string {
    const known = this.#known.get(who);
    this.noteOpened(who, page);
    const lines = known?.document === page.document ? known.lines : new Set<string>();
    const isNew = (line: string) => line !== '' && !lines.has(steady(line));
    return besidesControls([...new Set(linesOf(page))].filter(isNew), page).join('\n');
  }
}
