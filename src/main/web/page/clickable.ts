import type { Elements } from './elements.ts';

export type Clickable = ReturnType<typeof clickable>;

/** What people see that they can click, though the page does not say what it is: many draw their buttons and rows so. */
export const clickable = (before: Elements) => {
  const { get, attr, boxOf, matches, closest, contains, all, tag, computedOf, INTERACTIVE, OWN } = before;
  /** All that is in them belongs to one thing, or cannot be clicked. */
  const CLOSED = `${INTERACTIVE},label,script,style,template,noscript,iframe,frame,embed,object`;
  const ROWS = 'tr,li,[role=row],[role=listitem],[role=treeitem]';
  const LISTS = 'ul,ol,table,thead,tbody,[role=list],[role=table],[role=grid],[role=rowgroup],[role=tree]';
  /** Those of a grid that take the keyboard, may be written or have a name, such as the days of a diary, do something. */
  const GRID_CELLS =
    '[role=gridcell]:is([tabindex],[aria-readonly=false],[aria-label],[aria-labelledby]):not([aria-readonly=true],[aria-disabled=true])';
  /** Those of a sheet without roles have only their place, as in jspreadsheet. */
  const CELLS = `${GRID_CELLS},td[data-x][data-y]:not(.readonly)`;
  const WITHOUT_CELLS = `:not(:has(${CELLS},[role=columnheader][tabindex]))`;
  const REACHED_ROWS = `:is(${ROWS})[tabindex="0"]${WITHOUT_CELLS}`;
  /** The arrows lead through them, and Tab only to one. */
  const GRID_ROWS = `:is([role=grid],[role=treegrid]) [role=row][tabindex]${WITHOUT_CELLS}`;
  /** A large table must not hide what stands below it. */
  const [MAX_CELLS, MAX_CELLS_SEEN] = [100, 300];
  /** For its cursor, each takes 2 µs. */
  const MAX_ASKED = 20_000;
  /** What is higher is a panel. */
  const MAX_HEIGHT = innerHeight / 2;

  const isNamed = (element: Element, words = /\S/) =>
    words.test(before.textIn(element)) ||
    [element, ...all(element, '[title],[aria-label],[alt]')].some((one) =>
      ['title', 'aria-label', 'alt'].some((name) => attr(one, name)?.trim()),
    );
  const ICON_CLASS = /icon|^(?:fa|bi|pi|ti|ri|la|ph|bxs?|mdi|uil|lucide|feather|tabler)-/i;
  const MAX_ICON_NAME = 60;
  /** What the page calls the picture on something without words: a person sees whether it edits or deletes. */
  const iconNameOf = (element: Element): string => {
    for (const part of [element, ...all(element, '*').slice(0, 10)].reverse()) {
      const classes = (attr(part, 'class') ?? '').split(/\s+/).filter((name) => ICON_CLASS.test(name));
      const source =
        attr(part, 'src') ?? (tag(part) === 'use' ? (attr(part, 'href') ?? attr(part, 'xlink:href')) : null);
      const file = /^(?!data:|blob:).*?([\w-]+)(?:\.\w+)?(?:\?.*)?$/s.exec(source ?? '')?.[1];
      const name = attr(part, 'data-icon') || attr(part, 'data-testid') || classes.join(' ') || file;
      if (name) return name.slice(0, MAX_ICON_NAME).toWellFormed();
    }
    return '';
  };
  const MAX_ICON = 64;
  const isSmall = ({ width, height }: DOMRect) => Math.max(width, height) <= MAX_ICON;
  const isSeen = (element: Element) => isNamed(element) || (isSmall(boxOf(element)) && iconNameOf(element) !== '');
  /** The box around it only leads to the same. An arrow before its words does not: it opens a folder. */
  const standsForBox = (control: Element) =>
    before.isTextEntry(control) ||
    tag(control) === 'select' ||
    (matches(control, 'a,[role=link]') && isNamed(control, /[\p{L}\p{N}]/u));
  /** What the little arrow before it opens in a tree. */
  const folderOf = (arrow: Element): Element | null => {
    const next: Element | null = get(arrow, 'nextElementSibling');
    return next && matches(next, '[role=treeitem][aria-expanded]') ? next : null;
  };
  const isCell = (element: Element) => matches(element, CELLS);
  const partsOf = (box: Element): Element[] => {
    const titles = isCell(box) ? before.referredBy(box, 'aria-labelledby').filter((one) => contains(box, one)) : [];
    const within = all(box, OWN).filter((one) => boxOf(one).width > 0 && !titles.includes(one));
    const isOwn = isCell(box)
      ? titles.length > 0 || !within.some((one) => matches(one, INTERACTIVE))
      : within.length === 0
        ? isSeen(box) || folderOf(box) !== null
        : !within.some(standsForBox) && /\S/.test(before.textBesideControls(box));
    return [...(isOwn ? [box] : []), ...within.filter((one) => !matches(one, `${INTERACTIVE},label`) && isSeen(one))];
  };
  /** Many a list has a box around it. */
  const childrenWithin = (element: Element): Element[] => {
    const children = [...get(element, 'children')];
    return children.length === 1 ? childrenWithin(children[0]!) : children;
  };
  /** The lines of a list that has opened out of its own box, as many a page draws one. */
  const openLinesIn = (box: Element): Element[] => {
    if (get(box, 'scrollHeight') < 2 * get(box, 'clientHeight')) return []; // far cheaper than to look for one
    const { bottom } = boxOf(box);
    const isOpen = (one: Element) =>
      /^(absolute|fixed)$/.test(computedOf(one).position) && one.checkVisibility() && boxOf(one).bottom > bottom + 1;
    const isLine = (one: Element) => boxOf(one).height > 0 && !matches(one, 'label');
    const list = all(box, '*').find((one) => childrenWithin(one).length > 1 && isOpen(one));
    return list ? childrenWithin(list).filter(isLine).flatMap(partsAndLinesOf) : [];
  };
  /** A line can open a list of its own. */
  const partsAndLinesOf = (box: Element): Element[] => [...partsOf(box), ...openLinesIn(box)];
  /** Without those that lie in another one, or in a control. */
  const rowsIn = (area: Element): Element[] => {
    let last: Element | null = null;
    return all(area, ROWS).filter((row) => {
      if (closest(row, INTERACTIVE) || (last && contains(last, row))) return false;
      last = row;
      return true;
    });
  };
  /** Where a whole list or panel looks as if it could be clicked, its rows can. */
  const isArea = (element: Element) => matches(element, LISTS) || boxOf(element).height > MAX_HEIGHT;

  /** Some tables draw a row so only below the pointer. What each of its cells does is another thing. */
  const isOnlyPointedAt = (element: Element): boolean => {
    if (!matches(element, `:is(${ROWS}):hover:has([role=gridcell])`)) return false;
    const besides = [get(element, 'previousElementSibling'), get(element, 'nextElementSibling')];
    const rows = besides.filter((other) => other && matches(other, ROWS));
    return rows.length === 0 || rows.some((row) => computedOf(row!).cursor !== 'pointer');
  };
  /** By which the page says that a press does something there. */
  const showsHand = (cell: Element) =>
    computedOf(cell).cursor === 'pointer' && !isOnlyPointedAt(closest(cell, ROWS) ?? cell);
  const isKept = (element: Element | null) => element !== null && computedOf(element).userSelect === 'none';
  /** Many a calendar shows a hand only on the day below the pointer. */
  const isDay = (element: Element) =>
    matches(element, 'td[data-date]:not(.disabled)') && /^\s*\d\d?\s*$/.test(before.textIn(element));
  /** An icon that the styles draw. The page keeps the mouse from selecting it, as it is there to be pressed. */
  const isIcon = (element: Element) =>
    Boolean(attr(element, 'title')?.trim()) &&
    !/\S/.test(before.textIn(element)) &&
    isKept(element) &&
    !isKept(before.parentOf(element));
  /** Tells of each element, asked in the order of the page, whether it is such a part. */
  const partSeeker = () => {
    const body: Element | null = get(document, 'body');
    if (!body || computedOf(body).cursor === 'pointer') return () => false; // so the cursor says nothing
    const parts = new Set<Element>();
    const add = (boxes: Element[]) => boxes.flatMap(partsAndLinesOf).forEach((part) => parts.add(part));
    let passed: Element | null = null;
    let [asked, cells, cellsSeen] = [0, 0, 0];
    const isListedCell = (element: Element): boolean => {
      if (!isCell(element) && !matches(element, GRID_ROWS)) return false;
      const { top, bottom } = boxOf(element);
      return bottom > 0 && top < innerHeight ? ++cellsSeen <= MAX_CELLS_SEEN : ++cells <= MAX_CELLS;
    };
    return (element: Element): boolean => {
      if (!contains(body, element) || (passed && contains(passed, element))) return parts.has(element);
      const isClosed = matches(element, CLOSED);
      if (!isClosed && ++asked > MAX_ASKED) return false;
      const hasHand = !isClosed && getComputedStyle(element).cursor === 'pointer' && !isOnlyPointedAt(element);
      if (hasHand) add(isArea(element) ? rowsIn(element) : [element]);
      else if (
        !isClosed &&
        (matches(element, REACHED_ROWS) || isListedCell(element) || isDay(element) || isIcon(element))
      )
        add([element]);
      else if (!isClosed) return false;
      passed = element;
      return parts.has(element);
    };
  };
  let found: Element[] | undefined;
  /** Those beside the controls, in the order of the page. */
  const clickableParts = () => (found ??= before.elementsIn(document).filter(partSeeker()).toArray());
  const isPart = (element: Element) => !matches(element, INTERACTIVE);
  /** Whether a click there, within a row, is one on a button of that row. */
  const isOfAnother = (row: Element, hit: Element): boolean => {
    const pressed = isPart(row) ? closest(hit, OWN) : null;
    return pressed !== null && pressed !== row && contains(row, pressed);
  };

  return { ...before, iconNameOf, folderOf, isCell, showsHand, partSeeker, clickableParts, isOfAnother };
};
