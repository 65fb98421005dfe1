import type { Hands } from '../../../runtime/page/contract.ts';
import type { Prelude } from './pictures.ts';

/** Lists the visible controls, and keeps their elements in our world: later steps name one by its position alone. */
export const scan = (page: Prelude, max: number, pictured: number, gallery: number) => {
  const { get } = page;
  const found = page
    .candidateElements()
    .values()
    .filter(page.visible)
    .take(max + 1)
    .toArray();
  const kept = found.slice(0, max);
  const world = globalThis as unknown as {
    __evuWebElements?: Element[];
    evuHands: Hands;
    /** The bot that has typed since the last scan. */
    __evuTypist?: string | undefined;
  };
  const { evuHands: hands, __evuTypist: typist } = world;
  const earlier = new Set(world.__evuWebElements);
  Object.assign(world, { __evuWebElements: kept, __evuTypist: undefined });
  // Some editors make a box of its own for each paragraph.
  const isOfTypist = (element: Element) => typist && !earlier.has(element) && page.isEditingHost(element);
  for (const element of kept) if (isOfTypist(element)) hands.own(element, typist!, false);

  const active = get(document, 'activeElement');
  const hasFocus = active !== null && !['html', 'body'].includes(page.tag(active));
  const fieldOf = (element: Element, index: number) => {
    if (!page.isTextEntry(element) || page.credentialOf(element)) return [];
    const isBox = page.isFormControl(element);
    const text = (isBox ? get(element as HTMLInputElement, 'value') : get(element as HTMLElement, 'innerText')).trim();
    const by = hands.botOf(element) ?? null;
    return [{ index, isEmpty: !text, by, text: by === null ? '' : text }];
  };
  const items = page.resultItems(pictured);
  const ofControls = () =>
    kept.slice(0, pictured).flatMap((element, index) => {
      const imageUrl = page.pictureOf(element);
      return imageUrl ? [{ index, imageUrl, linkUrl: page.linkOf(element), blurb: page.blurbOf(element) }] : [];
    });

  return {
    url: location.href,
    document: performance.timeOrigin,
    title: get(document, 'title'),
    elements: kept.map(page.describe),
    submitters: kept.flatMap((element, index) => (page.submits(element) ? [index] : [])),
    fields: kept.flatMap(fieldOf),
    lists: kept.flatMap((element, index) => {
      if (!(element instanceof HTMLSelectElement) || page.credentialSignals(element)) return [];
      const labelsOf = (options: Iterable<HTMLOptionElement>) => [...options].map(({ label }) => page.norm(label));
      const [options, chosen] = [labelsOf(page.optionsOf(element)), labelsOf(element.selectedOptions)];
      return [{ index, options, chosen, isMultiple: element.multiple }];
    }),
    links: kept.flatMap((element, index) => {
      const isPlain = element instanceof HTMLAnchorElement && element.origin === location.origin;
      return isPlain ? [{ index, url: element.href }] : [];
    }),
    truncated: found.length > max,
    focusedIndex: hasFocus ? kept.findLastIndex((element) => page.contains(element, active)) : -1,
    // Beside the records: a carousel that swaps its picture must not make a list stale.
    media: items.length > 0 ? items : ofControls(),
    mediaByNode: items.length === 0,
    gallery: gallery > 0 ? page.galleryOf(gallery) : [],
    pictureDiag: page.PIC_DIAG,
  };
};
