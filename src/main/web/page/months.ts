import type { Prelude } from './pictures.ts';

/**
 * Finds the month above the days of a calendar. These are called "1", "2" and so on in every month, and the month itself
 * is often no control, so that a list of controls does not tell whose days they are.
 */
export const months = (page: Prelude) => {
  const { get, attr, norm, parentOf } = page;
  const [MAX_LEVELS, MAX_STEPS, MAX_TITLE, DAYS] = [10, 300, 40, 28];
  const plain = (text: string) => norm(page.flatten(text)).replace(/\.$/, '');

  const namesIn = (language: string): string[] => {
    try {
      return (['long', 'short'] as const).flatMap((month) => {
        const format = new Intl.DateTimeFormat(language, { month });
        return Array.from({ length: 12 }, (_, at) => plain(format.format(new Date(2026, at, 15))));
      });
    } catch {
      return []; // a page may write anything there
    }
  };
  let names: Set<string> | undefined;
  const isMonth = (word: string) => {
    names ??= new Set([attr(get(document, 'documentElement'), 'lang') || 'en', 'en', 'pt'].flatMap(namesIn));
    return names.has(word);
  };
  /** A month alone, or with its year. */
  const isTitle = (text: string): boolean => {
    if (text.length > 2 * MAX_TITLE) return false; // with its blanks
    const title = plain(text);
    if (isMonth(title) || /^(\d{4}\D\d\d?|\d\d?\D\d{4})$/.test(title)) return true;
    const words = title.match(/\d+[月월]|\p{L}+|\d+/gu) ?? [];
    return title.length <= MAX_TITLE && words.some((word) => /^\d{4}$/.test(word)) && words.some(isMonth);
  };

  /** Those before it, the nearest first. */
  function* textsBefore(text: Text): Generator<Text> {
    if (page.isDeep(document)) {
      const texts = [...page.textsIn(document)];
      return yield* texts.slice(0, texts.indexOf(text)).reverse();
    }
    const walker = document.createTreeWalker(document, NodeFilter.SHOW_TEXT);
    walker.currentNode = text;
    for (let at; (at = walker.previousNode() as Text | null);) yield at;
  }
  /** The first number in an element that holds all days of a month, in their order. */
  const firstDays = new Map<Element, Text | null>();
  const firstDayIn = (root: Element): Text | null => {
    if (firstDays.has(root)) return firstDays.get(root)!;
    let [first, next]: [Text | null, number] = [null, 1];
    for (const text of page.textsIn(root)) {
      if (next > DAYS) break;
      if (!/^\s*\d\d?\s*$/.test(text.data)) continue;
      first ??= text;
      if (Number(text.data) === next) next++;
    }
    if (next <= DAYS) first = null;
    firstDays.set(root, first);
    return first;
  };

  const placeOf = (text: Text) => {
    const range = new Range();
    range.selectNodeContents(text);
    return range.getBoundingClientRect();
  };
  const withYear = (text: Text): string => {
    for (let [at, level] = [parentOf(text), 0]; at && level < 3; at = parentOf(at), level++) {
      const title = norm(page.authoredText(at));
      if (/\d{4}/.test(title) && title.length <= MAX_TITLE) return title;
    }
    return norm(text.data);
  };
  const chosenBeside = (list: Element): string =>
    page
      .all(parentOf(list)!, 'select')
      .flatMap((one) => page.chosenIn(one))
      .join(' ');
  const titles = new Map<Text, string>();
  const titleOver = (days: Element, first: Text): string => {
    const found: { box: DOMRect; title: () => string }[] = [];
    let list: Element | null = null;
    for (const text of textsBefore(first).take(MAX_STEPS)) {
      const around = page.closest(parentOf(text)!, 'select');
      if (around && around === list) continue; // its next option
      list = around;
      if (around && isTitle(page.chosenIn(around).join()))
        found.push({ box: page.boxOf(around), title: () => chosenBeside(around) });
      else if (!around && isTitle(text.data)) found.push({ box: placeOf(text), title: () => withYear(text) });
    }
    const seen = found.filter(({ box }) => box.width > 0);
    // Two months can stand side by side, with both names before the days of either.
    const { left, right } = page.boxOf(days);
    const over = seen.find(({ box }) => box.left < right && box.right > left);
    return (over ?? (seen.length === 1 ? seen[0] : undefined))?.title().slice(0, MAX_TITLE) ?? '';
  };

  return (element: Element, name: string): string => {
    if (!/^\d\d?(?![\d\p{L}])/u.test(name)) return '';
    for (let [at, level] = [parentOf(element), 0]; at && level < MAX_LEVELS; at = parentOf(at), level++) {
      const first = firstDayIn(at);
      if (!first) continue;
      // A time or a number of guests beside the calendar is no day of it.
      if (page.partsOf(at).some((part) => page.isElement(part) && firstDayIn(part))) return '';
      if (!titles.has(first)) titles.set(first, titleOver(at, first));
      return titles.get(first)!;
    }
    return '';
  };
};
