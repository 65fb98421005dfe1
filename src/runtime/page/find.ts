import type { Wish } from './contract.ts';
import type { Tree } from './hands/tree.ts';

/** Its text is no part of the page's. */
type Field = HTMLInputElement | HTMLTextAreaElement;
interface Memory {
  last?: StaticRange | undefined;
  /** Where that stood in all the text. */
  lastAt?: number;
  outline?: Animation;
  /** What tells each document that has marks how these look. */
  looks?: Map<Document, CSSStyleSheet>;
}

/**
 * Runs in the page that is searched, and in its frames of the same site. Marks all that it finds, goes to one, and tells which
 * of how many that is. Null takes the marks away and selects that one. `window.find` gets past no button and into no frame.
 */
export const find = ({ get, isElement, parentOf, partsOf }: Tree, wish: Wish | null): string => {
  const memory = ((window as { evuFound?: Memory }).evuFound ??= {});
  const [ALL, HERE] = ['evu-found', 'evu-found-here'];
  const looks = (memory.looks ??= new Map());
  const viewOf = (shown: Document) => shown.defaultView as (typeof globalThis & Window) | null;
  for (const shown of looks.keys()) for (const name of [ALL, HERE]) viewOf(shown)?.CSS.highlights.delete(name);
  memory.outline?.cancel();
  if (!wish) {
    const { startContainer: node, startOffset, endContainer, endOffset } = memory.last ?? new Range();
    if (memory.last && node.isConnected && !isElement(node)) {
      node.ownerDocument!.getSelection()?.setBaseAndExtent(node, startOffset, endContainer, endOffset);
      (document.activeElement as HTMLElement | null)?.blur(); // their next key would go there, also over what is selected
    }
  }
  if (!wish?.text) {
    memory.last = undefined;
    return '';
  }

  const documents: Document[] = [];
  const pieces: { node: Text | Field; start: number }[] = [];
  let all = '';
  const add = (node: Text | Field, words: string) => {
    pieces.push({ node, start: all.length });
    all += words;
  };
  /** What these hold, though it has a style. */
  const isNeverDrawn = /^(select|canvas|video|audio|object|noscript|title|desc|metadata|progress|meter)$/;
  const read = (parent: Node, isSeen: boolean): void => {
    for (const node of partsOf(parent)) {
      if (isSeen && get(node, 'nodeType') === Node.TEXT_NODE) add(node as Text, (node as Text).data);
      if (!isElement(node)) continue;
      const { display, visibility } = getComputedStyle(node);
      if (display === 'none') continue;
      const name = get(node, 'localName');
      const between = name !== 'br' && /^(inline|contents)$/.test(display) ? '' : '\0'; // no word goes over two lines
      all += between;
      if (/^i?frame$/.test(name)) readDocument(get(node as HTMLIFrameElement, 'contentDocument'));
      else if (/^(input|textarea)$/.test(name)) {
        const { type, value, placeholder } = node as Field;
        const isShown = /^(text.*|search|url|tel|email|number|button|submit|reset)$/.test(type);
        if (isShown && visibility === 'visible') add(node as Field, `${value || placeholder}\0`);
      } else if (!isNeverDrawn.test(name)) read(node, visibility === 'visible');
      all += between;
    }
  };
  const readDocument = (shown: Document | null) => {
    if (!shown?.body) return;
    documents.push(shown);
    read(shown.body, true);
  };
  readDocument(document);

  /** As the browser compares: without case, accents and the shape of quotes. But each letter stays one. */
  const fold = (words: string) =>
    words
      .replace(/[\u00c0-\u024f\u1e00-\u1eff]/g, (letter) => letter.normalize('NFD')[0]!)
      .replace(/[‘’]/g, "'")
      .replace(/[“”]/g, '"')
      .toLowerCase();
  const unseen = '[\u00ad\u200b-\u200d\u0300-\u036f]'; // where a word may be divided, and accents that stand by themselves
  const parts = fold(wish.text)
    .replace(new RegExp(unseen, 'g'), '')
    .match(/\s+|ss|oe|ae|./gu);
  if (!parts) return '0';
  const wide: Record<string, string> = { ss: 'ß', oe: 'œ', ae: 'æ', ß: 'ss', œ: 'oe', æ: 'ae' };
  const pattern = parts
    .map((part) => (/\s/.test(part) ? '\\s+' : part in wide ? `(?:${part}|${wide[part]})` : RegExp.escape(part)))
    .join(`${unseen}*`);
  let piece = 0;
  const placeOf = (at: number) => {
    while (pieces[piece + 1] && pieces[piece + 1]!.start <= at) piece++;
    return [pieces[piece]!.node, at - pieces[piece]!.start] as const;
  };
  const found = Array.from(fold(all).matchAll(new RegExp(pattern, 'g')), (match) => {
    const [startContainer, startOffset] = placeOf(match.index);
    const [endContainer, last] = placeOf(match.index + match[0].length - 1);
    const range = new StaticRange({ startContainer, startOffset, endContainer, endOffset: last + 1 });
    return { at: match.index, node: startContainer, range };
  });
  if (found.length === 0) return '0';

  const { anchorNode, anchorOffset } = getSelection()!;
  const { startContainer, startOffset } = memory.last ?? { startContainer: anchorNode, startOffset: anchorOffset };
  const known = pieces.find(({ node }) => node === startContainer);
  const gone = memory.last ? memory.lastAt! : -1; // the page has drawn itself anew
  const before = known ? known.start + startOffset : gone;
  const index =
    wish.step === 'back'
      ? found.findLastIndex(({ at }) => at < before)
      : found.findIndex(({ at }) => at > before || (at === before && wish.step === 'stay'));
  const number = index >= 0 ? index : wish.step === 'back' ? found.length - 1 : 0;
  const { node, range: here, at: lastAt } = found[number]!;
  Object.assign(memory, { last: here, lastAt });

  for (const shown of documents) {
    const { CSS, CSSStyleSheet } = viewOf(shown)!;
    const marks = new Highlight(); // there can be more than fit into a call
    for (const { node, range } of found) if (node.ownerDocument === shown && !isElement(node)) marks.add(range);
    CSS.highlights.set(ALL, marks);
    CSS.highlights.set(HERE, Object.assign(marks.has(here) ? new Highlight(here) : new Highlight(), { priority: 1 }));
    const sheet = looks.get(shown) ?? new CSSStyleSheet();
    if (shown.adoptedStyleSheets.includes(sheet)) continue; // unless the page has put its own in their place
    const look = (name: string, colour: string) => `::highlight(${name}) { background: ${colour}; color: black }`;
    sheet.replaceSync(look(ALL, 'yellow') + look(HERE, 'orange'));
    shown.adoptedStyleSheets.push(sheet);
    looks.set(shown, sheet);
  }
  const range = node.ownerDocument.createRange();
  if (isElement(node)) {
    range.selectNode(node);
    memory.outline = node.animate({ outline: '3px solid orange' }, { duration: 1, fill: 'forwards' });
  } else {
    range.setStart(node, here.startOffset);
    range.setEnd(here.endContainer, here.endOffset);
  }
  // Into the middle of all that scrolls around it: a single text can be many screens long.
  let box = () => range.getBoundingClientRect();
  const shift = (start: number, end: number, from: number, to: number) =>
    start < from || end > to ? (start + end - from - to) / 2 : 0;
  for (let at = parentOf(node); at;) {
    if (get(at, 'localName') === 'details') (at as HTMLDetailsElement).open = true;
    if (at.matches('[hidden=until-found]')) {
      at.dispatchEvent(new Event('beforematch', { bubbles: true }));
      at.removeAttribute('hidden');
    }
    const { scrollingElement, defaultView } = at.ownerDocument;
    const { innerWidth = 0, innerHeight = 0, frameElement } = defaultView ?? {};
    const around = at === scrollingElement ? new DOMRect(0, 0, innerWidth, innerHeight) : at.getBoundingClientRect();
    const { left, right, top, bottom } = box();
    at.scrollBy({
      left: shift(left, right, around.left, around.right),
      top: shift(top, bottom, around.top, around.bottom),
      behavior: 'instant',
    });
    const outer = parentOf(at);
    if (!outer && frameElement) box = () => frameElement.getBoundingClientRect();
    at = outer ?? (at.ownerDocument === document ? null : (frameElement ?? null));
  }
  return `${number + 1}/${found.length}`;
};
