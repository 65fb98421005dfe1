import type { Tree } from './tree.ts';

export type Drawn = ReturnType<typeof drawn>;

/**
 * Searches and reads the page as it is drawn. The browser itself finds nothing in shadow roots, and reads none of what fills
 * a slot; all else is left to it. What is remembered here holds for one script: make it anew for the next.
 */
export const drawn = (tree: Tree) => {
  const { get, isElement, shadowOf, partsOf } = tree;
  const query = (root: Node & ParentNode, selector: string): Element[] => [
    ...get(root, 'querySelectorAll').call(root, selector),
  ];
  /**
   * In a page of more elements, a look at each would take longer than to read it. There we look on only where one of these has
   * a shadow root: elements of the page's own making, and of the few other kinds that can, the empty ones and those with an id.
   */
  const LARGE = 5000;
  const KINDS = 'div,span,p,section,article,h1,h2,h3,h4,h5,h6,header,footer,nav,main,aside,blockquote,body';
  const COMMON = `${KINDS},a,li,td,tr,b,i,img,svg,path,g,use,br,button,input,ul,ol,option,label,strong,em,small,script,style`;
  const HOSTS = `:not(${COMMON}),:empty:is(${KINDS}),[id]:is(${KINDS})`;
  /** What has an open shadow root or a slot in it. */
  let deep: Set<Node> | undefined;
  const findDeep = (): Set<Node> => {
    const found = new Set<Node>();
    const mark = (element: Element) => {
      for (let at: Element | null = element; at && !found.has(at); at = tree.parentOf(at)) found.add(at);
    };
    const lookIn = (root: Document | ShadowRoot) => {
      // A list of them all would take four times as long.
      const walker = Document.prototype.createTreeWalker.call(document, root, NodeFilter.SHOW_ELEMENT);
      while (walker.nextNode()) {
        const element = walker.currentNode as Element;
        const shadow = element.shadowRoot && shadowOf(element); // most have none, and are asked faster so
        if (!shadow) continue;
        [element, ...query(shadow, 'slot')].forEach(mark);
        lookIn(shadow);
      }
    };
    const isLarge = Document.prototype.getElementsByTagName.call(document, '*').item(LARGE) !== null;
    if (!isLarge || query(document, HOSTS).some(shadowOf)) lookIn(document);
    return found.size > 0 ? found.add(document) : found;
  };
  const isDeep = (node: Node) => (deep ??= findDeep()).has(node);
  /** Known already: a key of the person's must not wait for a look at the whole page. */
  const isFlat = () => deep?.size === 0;
  const all = (root: Node & ParentNode, selector: string): Element[] =>
    isDeep(root)
      ? partsOf(root).flatMap((part) => {
          if (!isElement(part)) return [];
          return Element.prototype.matches.call(part, selector) ? [part, ...all(part, selector)] : all(part, selector);
        })
      : query(root, selector);

  const hitAt = (x: number, y: number): Element | null => {
    let hit = Document.prototype.elementFromPoint.call(document, x, y);
    for (let level = 0; hit && level < 32; level++) {
      const inner: Element | undefined = shadowOf(hit)?.elementsFromPoint(x, y)[0]; // the single one is the host, where bare words fill a slot
      if (!inner || inner === hit) break;
      hit = inner;
    }
    return hit;
  };

  /** What `innerText` would give. `instead` has the words of some elements, and `above` all that these stand in. */
  const reader = (instead = new Map<Element, string>(), above = new Set<Element>()) => {
    /** Only what lies around such an element is put together here; the browser renders the rest. */
    const wordsOf = (element: Element): string | undefined =>
      instead.get(element) ??
      (above.has(element) || isDeep(element) ? undefined : get(element as HTMLElement, 'innerText'));
    const render = (element: Element): string => {
      const keepsSpace = getComputedStyle(element).whiteSpace.startsWith('pre');
      const pieces: string[] = [];
      let tail = '';
      const add = (piece: string) => {
        pieces.push(piece);
        tail = (tail + piece.slice(-2)).slice(-2);
      };
      const breakLines = (count: number) => {
        if (tail) add('\n'.repeat(Math.max(0, count - /\n*$/.exec(tail)![0].length)));
      };
      for (const child of partsOf(element)) {
        if (get(child, 'nodeType') === Node.TEXT_NODE) {
          const { data } = child as Text;
          if (keepsSpace) add(data);
          else if (data.trim() || /\S$/.test(tail)) add(data.replace(/\s+/g, ' '));
        }
        if (!isElement(child)) continue;
        const { display, contentVisibility } = getComputedStyle(child);
        const isDrawn = () => Element.prototype.checkVisibility.call(child, { visibilityProperty: true });
        if (display !== 'contents' && (contentVisibility === 'hidden' || !isDrawn())) continue;
        const name = get(child, 'localName');
        const isCell = display === 'table-cell';
        const isInline = /^(inline|contents$|none$)/.test(display) && !/^(i?frame|embed|object)$/.test(name);
        const breaks = isInline || isCell ? 0 : name === 'p' ? 2 : 1;
        if (name === 'br') add('\n');
        if (isCell && get(child, 'previousElementSibling')) add('\t');
        breakLines(breaks);
        const words = wordsOf(child) ?? render(child); // one call a level: some pages are thousands deep
        add(isCell ? words.trimEnd() : words);
        breakLines(breaks);
      }
      return pieces.join('');
    };
    return (element: Element): string => wordsOf(element) ?? render(element);
  };

  return {
    ...tree,
    parentOf: (node: Node): Element | null => (isFlat() ? get(node, 'parentElement') : tree.parentOf(node)),
    closest: (element: Element, selector: string): Element | null =>
      isFlat() ? Element.prototype.closest.call(element, selector) : tree.closest(element, selector),
    contains: (outer: Node, inner: Node | null): boolean =>
      isFlat() ? Node.prototype.contains.call(outer, inner) : tree.contains(outer, inner),
    isDeep,
    all,
    hitAt,
    reader,
  };
};
