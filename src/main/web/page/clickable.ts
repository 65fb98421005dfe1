import type { Elements } from './elements.ts';

export type Clickable = ReturnType<typeof clickable>;

/** What people see that they can click, though the page does not say what it is: many draw their buttons and rows so. */
export const clickable = (before: Elements) => {
  const { get, attr, boxOf, matches, closest, contains, all, tag, computedOf, INTERACTIVE, OWN } = before;
  /** All that is in them belongs to one thing, or cannot be clicked. */
  const CLOSED = 'script,style,template,noscript,iframe,frame,embed,object';
  const ROWS = 'tr,li,[role=row],[role=listitem],[role=treeitem]';
  const LISTS = 'ul,ol,table,thead,tbody,[role=list],[role=table],[role=grid],[role=rowgroup],[role=tree]';
  const MAX_ASKED = 20_000;
  /** What is higher is a panel. */
  const MAX_HEIGHT = innerHeight / 2;

  const isNamed = (element: Element) =>
    /\S/.test(get(element, 'textContent') ?? '') ||
    [element, ...all(element, '[title],[aria-label],[alt]')].some((one) =>
      ['title', 'aria-label', 'alt'].some((name) => attr(one, name)?.trim()),
    );
  /** The box around it only leads to the same. */
  const standsForBox = (control: Element) =>
    before.isTextEntry(control) || tag(control) === 'select' || (matches(control, 'a,[role=link]') && isNamed(control));
  const partsOf = (box: Element): Element[] => {
    const within = all(box, OWN).filter((one) => boxOf(one).width > 0);
    const isOwn =
      within.length === 0 ? isNamed(box) : !within.some(standsForBox) && /\S/.test(before.textBesideControls(box));
    return [...(isOwn ? [box] : []), ...within.filter((one) => !matches(one, `${INTERACTIVE},label`) && isNamed(one))];
  };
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

  const isKept = (element: Element | null) => element !== null && computedOf(element).userSelect === 'none';
  /** An icon that the styles draw. The page keeps the mouse from selecting it, as it is there to be pressed. */
  const isIcon = (element: Element) =>
    Boolean(attr(element, 'title')?.trim()) &&
    !/\S/.test(get(element, 'textContent') ?? '') &&
    isKept(element) &&
    !isKept(before.parentOf(element));
  const findParts = (): Element[] => {
    const body: Element | null = get(document, 'body');
    if (!body || computedOf(body).cursor === 'pointer') return []; // so the cursor says nothing
    // Each is asked for its cursor alone, and only so many: that takes 2 µs.
    let asked = 0;
    const closed = new Set(all(document, `${INTERACTIVE},label,${CLOSED}`));
    const rows = new Set(all(document, `:is(${ROWS})[tabindex="0"]`));
    const titled = new Set(all(document, '[title]'));
    const parts: Element[] = [];
    let passed: Element | null = null;
    for (const element of all(body, '*')) {
      if (passed && contains(passed, element)) continue;
      if (closed.has(element)) passed = element;
      else if (++asked > MAX_ASKED) break;
      else if (getComputedStyle(element).cursor === 'pointer') {
        parts.push(...(isArea(element) ? rowsIn(element) : [element]).flatMap(partsOf));
        passed = element;
      } else if (rows.has(element) || (titled.has(element) && isIcon(element))) {
        parts.push(...partsOf(element));
        passed = element;
      }
    }
    return parts;
  };
  let found: Element[] | undefined;
  /** Those beside the controls, in the order of the page. */
  const clickableParts = () => (found ??= findParts());
  const isPart = (element: Element) => !matches(element, INTERACTIVE);
  /** Whether a click there, within a row, is one on a button of that row. */
  const isOfAnother = (row: Element, hit: Element): boolean => {
    const pressed = isPart(row) ? closest(hit, OWN) : null;
    return pressed !== null && pressed !== row && contains(row, pressed);
  };

  return { ...before, clickableParts, isOfAnother };
};
