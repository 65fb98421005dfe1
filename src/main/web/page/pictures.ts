import type { Captions } from './captions.ts';

/** All that the scripts of this folder share. */
export type Prelude = ReturnType<typeof pictures>;

/** The photographs of a page: of one control, of its results, of an opened item. Only what comes over https counts. */
export const pictures = (before: Captions) => {
  const { get, boxOf, closest, all, parentOf, norm, computedOf } = before;
  /** Anything smaller is an icon or a tracker. */
  const MIN_PICTURE = 64;
  const MIN_ITEM_TEXT = 15;
  const MAX_ITEM_CLIMB = 6;
  const MAX_BG_PROBE = 1200;
  /** Tells the log why a page gave no pictures. */
  const PIC_DIAG = { nodes: 0, big: 0, img: 0, bg: 0, nonHttps: 0, cand: 0, painted: 0, sized: 0, blocks: 0 };

  const https = (url: string) => (url.startsWith('https://') ? url : null);
  const paintedUrl = (element: Element): string | null =>
    element instanceof HTMLImageElement
      ? https(element.currentSrc || element.src)
      : (/url\(["']?(https:[^"')]+)/i.exec(computedOf(element).backgroundImage)?.[1] ?? null);
  /** 0 for what is too small. */
  const areaOf = (element: Element): number => {
    const { width, height } = boxOf(element);
    return width >= MIN_PICTURE && height >= MIN_PICTURE ? width * height : 0;
  };
  const paintableNodes = (root: Element, max: number): Element[] => {
    const [found, stack]: [Element[], Element[]] = [[], [root]];
    for (let element; found.length < max && (element = stack.pop());) {
      found.push(element);
      for (const child of get(element, 'shadowRoot')?.children ?? []) stack.push(child);
      for (const child of get(element, 'children')) stack.push(child);
    }
    return found;
  };
  /** Each address once, with the area of its first place; the biggest first. */
  const biggestOf = (nodes: Element[]): string[] => {
    const areas = new Map<string, number>();
    for (const element of nodes) {
      const area = areaOf(element);
      const url = area > 0 && paintedUrl(element);
      if (url && !areas.has(url)) areas.set(url, area);
    }
    return [...areas].sort((a, b) => b[1] - a[1]).map(([url]) => url);
  };
  const count = (element: Element) => {
    PIC_DIAG.nodes++;
    if (areaOf(element) > 0) PIC_DIAG.big++;
    const isImage = element instanceof HTMLImageElement;
    const source = isImage
      ? element.currentSrc || element.src
      : computedOf(element).backgroundImage.replace(/^none$/, '');
    if (isImage) PIC_DIAG.img++;
    else if (source) PIC_DIAG.bg++;
    if (source && !(isImage ? https(source) : source.includes('https:'))) PIC_DIAG.nonHttps++;
  };

  const pictureOf = (element: Element): string | null => {
    const nodes = paintableNodes(element, 400);
    nodes.forEach(count);
    return biggestOf(nodes)[0] ?? null;
  };
  const galleryOf = (max: number): string[] =>
    biggestOf(paintableNodes(get(document, 'body') ?? get(document, 'documentElement'), 3000)).slice(0, max);
  const linkOf = (element: Element): string | null => {
    const link = closest(element, 'a[href]');
    return link instanceof HTMLAnchorElement ? https(link.href) : null;
  };
  /** A card may hold a box that the person types into: then only the page's own words are taken. */
  const blurbOf = (element: Element): string => {
    const holdsTyping = [element, ...all(element, '*').slice(0, 400)].some(before.mayHoldTypedText);
    const text = holdsTyping
      ? before.authoredText(element)
      : get(element as HTMLElement, 'innerText') || get(element, 'textContent');
    return norm(text).slice(0, 300);
  };

  /** The card around a picture: one step further than its last single picture lies the grid of all cards. */
  const cardOf = (picture: Element) => {
    let block = parentOf(picture);
    for (let step = 0; block && step < MAX_ITEM_CLIMB; step++, block = parentOf(block)) {
      if (Element.prototype.getElementsByTagName.call(block, 'img')[1]) break;
      const blurb = blurbOf(block);
      if (blurb.length >= MIN_ITEM_TEXT) return { block, blurb };
    }
    return null;
  };
  const resultItems = (max: number) => {
    const boxes = all(document, 'div,a,li,article,section,span');
    const every = Math.ceil(boxes.length / MAX_BG_PROBE);
    const candidates = [...all(document, 'img'), ...boxes.filter((_, at) => at % every === 0)];
    PIC_DIAG.cand = candidates.length;
    const items = new Map<Element, { index: number; imageUrl: string; linkUrl: string | null; blurb: string }>();
    for (const candidate of candidates) {
      if (areaOf(candidate) === 0) continue;
      PIC_DIAG.sized++;
      const imageUrl = paintedUrl(candidate);
      if (!imageUrl) continue;
      PIC_DIAG.painted++;
      const card = cardOf(candidate);
      if (!card || items.has(card.block)) continue;
      items.set(card.block, { index: items.size, imageUrl, linkUrl: linkOf(card.block), blurb: card.blurb });
      if (++PIC_DIAG.blocks >= max) break;
    }
    return [...items.values()];
  };

  return { ...before, PIC_DIAG, pictureOf, galleryOf, linkOf, blurbOf, resultItems };
};
