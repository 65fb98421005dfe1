import type { Hands } from '../../../runtime/page/contract.ts';
import type { Prelude } from './pictures.ts';

/** Lists the visible controls, and keeps their elements in our world: later steps name one by its position alone. */
export const scan = (
  page: Prelude,
  monthOf: (element: Element, name: string) => string,
  max: number,
  pictured: number,
  gallery: number,
  places: boolean,
) => {
  const { get } = page;
  const [MIN_FRAME, MAX_FRAMES, MAX_FIXED] = [5000, 10, 300];
  const FRAMES = 'iframe,frame,embed,object';
  const found = page
    .candidateElements()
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
  for (const element of kept) if (isOfTypist(element)) hands.own(element, typist!, 'typed');

  const active = page.focused();
  const hasFocus = active !== null && !['html', 'body'].includes(page.tag(active));
  const fieldOf = (element: Element, index: number) => {
    if (!page.isTextEntry(element) || page.credentialOf(element) || page.isKeyBox(element)) return [];
    const { body, hands: its } = page.editorIn(element) ?? { body: element as HTMLElement, hands };
    const text = page.heldTextOf(element).trim();
    const by = its.botOf(body) ?? null;
    const isFresh = /^[01]?([.,]0*)?$/.test(text) && !page.hasTakenTyping(element);
    // A taught skill also looks at what the page has made of an amount.
    const isPages = places && page.hasTakenTyping(element) && !its.isUnsent(body);
    return [{ index, isEmpty: !text, isFresh, by, text: by !== null || isPages ? text : '' }];
  };
  const LIST_FIELDS = '[role=combobox i],[aria-haspopup=listbox i],[aria-autocomplete=list i]';
  const isShown = (list: Element) => page.matches(list, '[aria-expanded=true]');
  /** The keyboard is in a list that the page draws, or in its field. Many a field does not say whether its list is open. */
  const isInList =
    active !== null &&
    (page.matches(active, '[role=listbox i]')
      ? page
          .all(document, '[aria-controls]')
          .some((one) => page.attr(one, 'aria-controls') === active.id && isShown(one))
      : page.closest(active, `:is(${LIST_FIELDS}):not([aria-expanded=false])`) !== null);
  const shortened = (text: string) => (text.length > MAX_FIXED ? `${text.slice(0, MAX_FIXED).toWellFormed()}…` : text);
  /** Of a field that nobody can type into, it is the page's own, unless somebody could before. */
  const fixedTextOf = (element: Element, index: number) => {
    const { readOnly, disabled, value } = element as HTMLInputElement;
    const isFixed = /^(input|textarea)$/.test(page.tag(element)) && page.isTextEntry(element) && (readOnly || disabled);
    return isFixed && !page.hasTakenTyping(element) && !page.credentialOf(element)
      ? [{ index, text: shortened(value.trim()) }]
      : [];
  };
  const numberOf = (element: Element, index: number) =>
    page.isTextEntry(element) && page.holdsPagesNumber(element) && !page.credentialOf(element)
      ? [{ index, text: page.heldTextOf(element).trim() }]
      : [];
  /** Of a list that the page draws, where its name doesn't say it. */
  const chosenTextOf = (element: Element, index: number) => {
    const text = shortened(page.chosenText(element));
    const name = text && page.nameOf(element);
    return name && !name.includes(text) && !page.credentialSignals(element) ? [{ index, text }] : [];
  };
  /** Many an editor in a frame is a lone text box. */
  const isTextBox = (inner: Document) => {
    const [box, ...others] = page.all(inner, page.INTERACTIVE);
    return box !== undefined && others.length === 0 && page.tag(box) === 'textarea';
  };
  /** What a person sees in a frame stands in no list. */
  const frameAt = (frame: Element) => {
    const { width, height } = page.boxOf(frame);
    if (!page.isFrame(frame) || !page.visible(frame) || width * height < MIN_FRAME || kept.includes(frame)) return [];
    const inner = page.documentIn(frame);
    const next = kept.findIndex((element) => frame.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING);
    return [
      {
        next: next < 0 ? kept.length : next,
        name: page.nameOf(frame),
        url: inner ? get(inner, 'URL') : '',
        isEditor: inner !== null && (page.isEditable(inner) || isTextBox(inner)),
      },
    ];
  };
  const elements = kept.map(page.describe);
  const forms = [...new Set(kept.map(page.formOf))];
  const items = page.resultItems(pictured);
  const ofControls = () =>
    kept.slice(0, pictured).flatMap((element, index) => {
      const imageUrl = page.pictureOf(element);
      return imageUrl ? [{ index, imageUrl, linkUrl: page.linkOf(element), blurb: page.blurbOf(element) }] : [];
    });

  const months = elements.flatMap(({ index, name }) => {
    const month = monthOf(kept[index]!, name);
    return month ? [{ index, month }] : [];
  });
  const dated = new Set(months.map(({ index }) => index));
  const undated = elements.filter(({ index }) => !dated.has(index));
  const mayBeIcon = ({ role, name }: (typeof elements)[number]) => !name && /^(button|link|other)$/.test(role);
  const icons = new Map(elements.map((one) => [one.index, mayBeIcon(one) ? page.iconNameOf(kept[one.index]!) : '']));
  const namesakes = Map.groupBy(undated, ({ index, role, name }) => `${role} ${name || icons.get(index)}`).values();
  const owners = page.ownersOf([...namesakes].map((group) => group.map(({ index }) => kept[index]!)));

  return {
    url: location.href,
    document: performance.timeOrigin,
    origin,
    title: get(document, 'title').slice(0, 300).toWellFormed(),
    elements,
    cutNames: elements.flatMap(({ index, name }) => {
      const text = page.unpricedOf(name);
      return text ? [{ index, text }] : [];
    }),
    months,
    frames: page.all(document, FRAMES).flatMap(frameAt).slice(0, MAX_FRAMES),
    captions: elements.flatMap(({ index, role, name }) => {
      // A list that the page draws itself is called what is chosen in it.
      const isUnnamed = !name || (role === 'select' && !(kept[index] instanceof HTMLSelectElement));
      const text = (isUnnamed && role !== 'link' && page.captionOf(kept[index]!)) || owners.get(kept[index]!);
      return text && text !== name ? [{ index, text }] : [];
    }),
    icons: [...icons].flatMap(([index, text]) => (text ? [{ index, text }] : [])),
    forms: kept.map((element) => forms.indexOf(page.formOf(element))),
    submitters: kept.flatMap((element, index) => (page.submits(element) ? [index] : [])),
    fields: kept.flatMap(fieldOf),
    fixed: [...kept.flatMap(chosenTextOf), ...kept.flatMap(fixedTextOf)],
    numbers: kept.flatMap(numberOf),
    lists: kept.flatMap((element, index) => {
      if (!(element instanceof HTMLSelectElement) || page.credentialSignals(element)) return [];
      const labelsOf = (options: Iterable<HTMLOptionElement>) => [...options].map(({ label }) => page.norm(label));
      return [
        {
          index,
          options: labelsOf(page.optionsOf(element)),
          chosen: page.chosenIn(element),
          isMultiple: element.multiple,
        },
      ];
    }),
    refused: kept.flatMap((element, index) => {
      const isRefused = page.matches(element, 'form:not([novalidate]) :user-invalid');
      const { validity } = element as Partial<HTMLInputElement>; // a page's own element may have none
      return isRefused ? [{ index, isMissing: validity?.valueMissing === true }] : [];
    }),
    openLists: kept.flatMap((element, index) =>
      page.matches(element, '[role=combobox i][aria-expanded=true]') ? [index] : [],
    ),
    isInList,
    options: kept.flatMap((element, index) => (page.isOption(element) ? [index] : [])),
    links: kept.flatMap((element, index) => {
      const isPlain = element instanceof HTMLAnchorElement && element.origin === location.origin;
      return isPlain ? [{ index, url: element.href }] : [];
    }),
    places: places ? page.placesOf(kept) : [],
    said: places ? page.allSaid() : [], // by the line above
    frameNames: places ? page.all(document, FRAMES).filter(page.showsFrame).map(page.frameName) : [],
    truncated: found.length > max,
    focusedIndex: hasFocus ? kept.findLastIndex((element) => page.contains(element, active)) : -1,
    // Beside the records: a carousel that swaps its picture must not make a list stale.
    media: items.length > 0 ? items : ofControls(),
    mediaByNode: items.length === 0,
    gallery: gallery > 0 ? page.galleryOf(gallery) : [],
    pictureDiag: page.PIC_DIAG,
  };
};
