/** A bot sees at most 60 controls of a page, numbered from 0, and a token that binds those numbers to what it saw. */
import { createHash } from 'node:crypto';
import { MAX_WEB_ELEMENTS as SIZE, type WebElement, type WebPageWindow } from '@halvek/shared/domain/web/page';

/** So many controls are shown before the focused one, when the list must move to keep 12 after it. */
const FOCUS_LEAD = 15;
const FOCUS_TAIL_MIN = 12;

export interface ElementWindow {
  /** The position in the page behind each number. */
  globals: number[];
  descriptor: WebPageWindow;
  /** What the page said of its controls. */
  captions: Captions;
  icons: Captions;
  names: Captions;
}
/** As a bot was shown it. */
export interface HeldWindow extends ElementWindow {
  /** The token that this window would have without what passes. */
  steadyToken: string;
  /** The control whose press had changed nothing there by then. Its answer may come later, and is to be read before another. */
  unanswered?: { control: number | null; page: { text: string } } | undefined;
}
type Captions = { index: number; text: string }[];
interface Page {
  url: string;
  document: number;
  elements: WebElement[];
  /** Digests of the names that were too long, without their prices. */
  cutNames: Captions;
  /** What stands above days of a calendar: in the next month they are called the same. */
  months: { index: number; month: string }[];
  /** The words beside controls without a name of their own. */
  captions: Captions;
  /** What the page calls the pictures on them. */
  icons: Captions;
  focusedIndex: number | null;
  truncated: boolean;
}
/** What a bot is told that a control is. The page itself does not say it of a row or an icon that can be clicked. */
export const kindOf = ({ role, inputType }: Pick<WebElement, 'role' | 'inputType'>): string =>
  role === 'other' && inputType === null ? 'clickable' : role;

export interface WindowAsk {
  from?: number | undefined;
  query?: string | undefined;
}

export const fold = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .trim();

const namesOf = ({ elements, cutNames }: Pick<Page, 'elements' | 'cutNames'>): Captions => {
  const digests = new Map(cutNames.map(({ index, text }) => [index, `-${text}`]));
  return elements.map(({ index, name }) => ({ index, text: name + (digests.get(index) ?? '') }));
};

const windowOf = (
  page: Page,
  mode: WebPageWindow['mode'],
  globals: number[],
  more: Partial<WebPageWindow> = {},
): ElementWindow => {
  const [total, last] = [page.elements.length, globals.at(-1) ?? null];
  const next = last !== null && last + 1 < total ? last + 1 : null;
  const span = { total, shown: globals.length, first: globals[0] ?? null, last, next };
  const descriptor = { mode, ...span, query: null, matched: null, capped: page.truncated, ...more };
  return { globals, descriptor, captions: page.captions, icons: page.icons, names: namesOf(page) };
};

/** The earliest start from which most controls are in view. */
const bestScreenStart = (elements: WebElement[]): number => {
  const inView = elements.map((_, start) => elements.slice(start, start + SIZE).filter((one) => one.inViewport).length);
  return inView.indexOf(Math.max(...inView));
};

export const chooseWindow = (page: Page, ask: WindowAsk = {}): ElementWindow => {
  const { elements, focusedIndex } = page;
  const query = fold(ask.query ?? '');
  const from = ask.from ?? 0;
  if (query) {
    const besides = Map.groupBy([...page.captions, ...page.icons], ({ index }) => index);
    const hits = elements
      .filter((one) => {
        const kinds = [kindOf(one), one.role === 'other' ? 'button' : ''];
        const beside = (besides.get(one.index) ?? []).map(({ text }) => text);
        return fold([one.name, ...beside].join(' ')).includes(query) || kinds.includes(query);
      })
      .map(({ index }) => index);
    const rest = hits.filter((position) => position >= from);
    return windowOf(page, 'query', rest.slice(0, SIZE), { query, matched: hits.length, next: rest[SIZE] ?? null });
  }
  const startingAt = (mode: WebPageWindow['mode'], wanted: number) => {
    const start = Math.max(0, Math.min(wanted, elements.length - SIZE));
    return windowOf(page, mode, [...elements.keys()].slice(start, start + SIZE));
  };
  if (ask.from !== undefined) return startingAt('from', from);
  if (elements.length <= SIZE) return startingAt('all', 0);
  if (focusedIndex === null) return startingAt('screen', bestScreenStart(elements));
  return startingAt('focus', focusedIndex <= SIZE - FOCUS_TAIL_MIN ? 0 : focusedIndex - FOCUS_LEAD);
};

/** The window at its positions again, where it would else follow the focus or the scrolling. */
export const rereadWindow = ({ globals, descriptor: { mode } }: ElementWindow, page: Page): ElementWindow | null =>
  (mode === 'focus' || mode === 'screen') && globals.at(-1)! < page.elements.length
    ? windowOf(page, mode, globals)
    : null;

/** null when the page has shrunk under the window. */
export const windowAt = (elements: WebElement[], globals: number[]): WebElement[] | null =>
  globals.every((position) => elements[position])
    ? globals.map((position, index) => ({ ...elements[position]!, index }))
    : null;

/** Each of a bounded length: a page may write thousands of numbers in a row. */
const AMOUNT = [
  String.raw`\d[\d.,]{0,20} ?%`,
  String.raw`\d[\d.,]{0,20} ?(?:[kKMGT]i?[bB]|B(?=/s)|bytes)(?:/s)?\b`,
  String.raw`(?:\d+ ?[hm] ?){0,2}\d+ ?(?:s|(?:sec(?:ond)?|min(?:ute)?|hour|segundo|minuto|hora)s?)\b`,
  String.raw`\d+ (?:of|de) \d+(?= \p{L}+s\b)`,
  String.raw`(?<!\d[ ,T]+)\d+:\d\d:\d\d\b`, // but the time of a date
  String.raw`[Rr]atio:? \d[\d.,]{0,20}`,
]
  .map((amount) => String.raw`\b${amount}`)
  .join('|');
/** What a table shows among them without a unit: a ratio between two amounts, counts in a row such as "0 of 2 3 of 9". */
const AMONG_AMOUNTS = String.raw`∞|\d+[.,]\d+(?= (?:${AMOUNT}))|\d+ (?:of|de) \d+(?: \d+ (?:of|de) \d+)+`;
/**
 * Amounts that change by themselves: "45 %", "1.2 GB", "9 minutes", "5m 30s", "3 of 10 peers". Any other number may be the
 * only thing that tells one record from the next, as in "Invoice 17".
 */
export const PASSING = new RegExp(`(?:${AMOUNT})(?: (?:${AMONG_AMOUNTS}))*`, 'gu');
/** A name that is cut ends with digests of the whole, which leave them out, too, and the second one also its prices. */
const DIGESTS = /…#\w+(?:-(\w+))?$/;
export const steady = (text: string) => DIGESTS.exec(text)?.[0] ?? text.replace(PASSING, '');

/** Prices change by themselves as well, some many times a second, and the sign of their last change with them. */
export const PRICES =
  /(?<![\d.,])(?:\d{1,3}(?:[.,]\d{3}){1,5}|\d{1,15})[.,]\d{2,15}(?![.,]?\d)|[-+\u2212\u25b2\u25bc\u2191\u2193]/gu;
/** So begins, but for a sum, what costs what it says, also where it is a link. */
export const PAYING =
  /^(?:R\$|\P{L}){0,30}(?:pay|buy|book|order|purchase|check ?out|donate|bid|rent|renew|subscribe|upgrade|confirm|pag(?:ue|ar)|compr[ae]r?|reserv[ae]r?|doar|alug(?:ue|ar)|renov(?:e|ar)|assin(?:e|ar)|contrat(?:e|ar)|finalizar)\b/iu;
const unpriced = (text: string) => DIGESTS.exec(text)?.[1] ?? steady(text).replace(PRICES, '');

const uncounted = (text: string) => text.replace(/\d+/g, '');

/** Whether a text is the same but for what `without` takes out, and no other one is. */
const isOneKind = (was: string, is: string, [before, now]: [Captions, Captions], without: (text: string) => string) => {
  const kind = without(is);
  const isOnly = (own: string, texts: Captions) => texts.every(({ text }) => text === own || without(text) !== kind);
  return without(was) === kind && isOnly(was, before) && isOnly(is, now);
};
const saysTheSame = (position: number, texts: [Captions, Captions], kinds: ((text: string) => string)[]): boolean => {
  const [was = '', is = ''] = texts.map((some) => some.find(({ index }) => index === position)?.text);
  return was === is || kinds.some((kind) => isOneKind(was, is, texts, kind));
};
/**
 * Whether a control still is the one that the bot chose, by its name and the words beside it. Where these words differ from
 * row to row, as in a list of queues, the numbers among them only count something.
 */
export const isStillMeant = (position: number, { names, captions, icons }: ElementWindow, page: Page): boolean => {
  const { role, name = '' } = page.elements[position] ?? {};
  // What a button costs is what the bot has agreed to.
  const kindOfName = role === 'button' || PAYING.test(name) ? steady : unpriced;
  return (
    saysTheSame(position, [names, namesOf(page)], [kindOfName]) &&
    saysTheSame(position, [captions, page.captions], [steady, uncounted]) &&
    saysTheSame(position, [icons, page.icons], [])
  );
};

/** Whether these buttons still say what they said, also what they cost. */
export const saySame = (positions: number[], { names }: Pick<ElementWindow, 'names'>, page: Page): boolean =>
  positions.every((position) => saysTheSame(position, [names, namesOf(page)], [steady]));

const digest = (value: object) => createHash('sha256').update(JSON.stringify(value)).digest('hex').slice(0, 24);

/** Not what is in view or toggled: scrolling makes no list stale. */
export const webStateToken = (url: string, elements: WebElement[]): string =>
  digest({
    u: url,
    e: elements.map((one) => [one.index, one.role, one.name, one.inputType, one.credential, one.disabled]),
  });

/**
 * Changes with the address, with any control up to the window's end, and with the document: a page that was loaded anew
 * looks the same, but what was typed into it is gone. And with each step of others there: many a site shows all chats at
 * one address, with the same controls.
 */
export const webWindowToken = (
  { url, document, elements, months }: Page,
  globals: number[],
  stepsOfOthers = 0,
): string => {
  const end = Math.max((globals.at(-1) ?? -1) + 1, SIZE);
  const above = months.filter(({ index }) => index < end).map(({ month }) => month);
  return digest({ d: document, p: webStateToken(url, elements.slice(0, end)), m: above, g: globals, o: stepsOfOthers });
};

/** The page without what passes: a download or a price anywhere would make every list stale. */
export const steadily = (page: Page): Page => {
  const names = namesOf(page);
  return { ...page, elements: page.elements.map((one, at) => ({ ...one, name: unpriced(names[at]!.text) })) };
};
