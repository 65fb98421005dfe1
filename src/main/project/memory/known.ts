/**
 * A person may edit the memory at any time, and another mission add to it. So whoever writes a section anew does that with
 * what they know of it: what they have read there, or have written.
 */
import { factKey, isListItem } from './format.ts';

export class KnownFacts {
  readonly #keys = new Set<string>();

  has = (line: string): boolean => this.#keys.has(factKey(line));

  /** Any text with facts in it, one a line. */
  add(text: string): void {
    for (const line of text.split('\n')) this.#keys.add(factKey(line));
  }

  /** They have taken these out themselves, so they may write them again. */
  drop(lines: readonly string[]): void {
    for (const line of lines) this.#keys.delete(factKey(line));
  }
}

/** Puts facts in place of the recent ones, but for what is new to their author; without `known`, nothing is. */
export const replaceRecent = (
  recent: readonly string[],
  items: readonly string[],
  { known, all }: { known: KnownFacts | undefined; all: readonly string[] },
) => {
  const present = new Set(all.map(factKey));
  const wanted = new Set(items.map(factKey));
  const isRemoved = (item: string) => present.size > 0 && known?.has(item) === true && !present.has(factKey(item));
  const isUnread = (line: string) => isListItem(line) && known?.has(line) === false && !wanted.has(factKey(line));
  return {
    lines: [
      ...recent.filter((line) => !isListItem(line) || isUnread(line)),
      ...items.filter((item) => !isRemoved(item)),
    ],
    /** Stays. */
    unread: recent.filter(isUnread),
    /** Does not come back: somebody else has taken it out since its author read it. */
    removed: items.filter(isRemoved),
  };
};
