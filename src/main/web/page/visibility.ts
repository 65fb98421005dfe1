import type { Clickable } from './clickable.ts';

export type Visibility = ReturnType<typeof visibility>;

/** Which elements are listed, whether they are seen, and whether they lie in a dialog. */
export const visibility = (before: Clickable) => {
  const { get, attr, boxOf, matches, closest, contains, all, parentOf, tag, computedOf, isEditingHost, INTERACTIVE } =
    before;
  const { labelsOf, hitAt } = before;
  const DIALOG_ROOTS = 'dialog,[role="dialog"],[role="alertdialog"],[aria-modal="true"],[popover],:modal';
  /** So high is a field at most, with its label and what is chosen in it. */
  const FIELD_HEIGHT = 100;
  const OCC_GRID = [0.05, 0.35, 0.65, 0.95];
  /** The share of the screen that makes an element a plane, and the covered points that make an overlay. */
  const [OCC_PLANE, OCC_MIN] = [0.6, 6];

  /** Has a place on the page, though it may be transparent or tiny. */
  const isLaidOut = (element: Element): boolean => {
    if (get(element as HTMLElement, 'hidden') === true) return false;
    if (tag(element) === 'input' && attr(element, 'type')?.toLowerCase() === 'hidden') return false;
    const style = computedOf(element);
    return style.visibility !== 'hidden' && style.display !== 'none';
  };
  const isSized = (element: Element): boolean => {
    const { width, height } = boxOf(element);
    return width >= 4 && height >= 4;
  };
  /** Also one without a size, but none in a part of the page that is not drawn. */
  const hasBox = (element: Element) => Element.prototype.getClientRects.call(element).length > 0;
  const isShown = (element: Element): boolean =>
    isLaidOut(element) && computedOf(element).opacity !== '0' && isSized(element);

  const letsMouseThrough = (element: Element) => computedOf(element).pointerEvents === 'none';
  const isMarked = (element: Element) => ['checkbox', 'radio', 'file'].includes(before.inputType(element) ?? '');
  const isCombobox = (element: Element) => matches(element, '[role=combobox i],input[aria-haspopup=listbox]');
  const isClippedAway = (element: Element): boolean => {
    const around = parentOf(element);
    return around !== null && !isSized(around) && computedOf(around).overflow === 'hidden';
  };
  /** Many a list has its field in a box too small to be seen, as PrimeReact's: it is there for the keys alone. */
  const isTuckedAway = (field: Element) => isCombobox(field) && isClippedAway(field);
  /** Such a list has a button, and many a one the browser's own list, hidden as well. */
  const isPartOfList = (part: Element) =>
    matches(part, '[role=button][aria-haspopup=listbox]') || (tag(part) === 'select' && isClippedAway(part));
  /** What a page draws for a field: the boxes around it that hold no other control, from the inside out. */
  const boxesAround = (field: Element): Element[] => {
    const isList = isTuckedAway(field);
    const isOwn = (other: Element) =>
      contains(other, field) ||
      contains(field, other) ||
      matches(other, '[type=hidden i],[aria-hidden=true]') ||
      !hasBox(other) ||
      (isList && isPartOfList(other));
    const boxes: Element[] = [];
    for (let at = parentOf(field); at && !isPage(at) && !matches(at, 'form,fieldset,dialog'); at = parentOf(at)) {
      if (boxOf(at).height > FIELD_HEIGHT || !all(at, INTERACTIVE).every(isOwn)) break;
      boxes.push(at);
    }
    return boxes;
  };
  /** Many a code editor draws its text around a box that only takes the keys. */
  const hasEditContext = (box: Element) => Boolean(Reflect.get(box, 'editContext'));
  const editorAround = (box: Element): Element | undefined => {
    const around = tag(box) === 'textarea' || hasEditContext(box) ? parentOf(box) : null;
    const isOnlyIts = around && !isPage(around) && all(around, INTERACTIVE).length === 1 && isShown(around);
    return isOnlyIts && attr(box, 'aria-hidden') !== 'true' ? around : undefined;
  };
  /** What a page draws beside a hidden switch. A press on the label of many a one leaves the hidden box behind as it was. */
  const switchDrawnFor = (element: Element): Element | undefined => {
    if (!isMarked(element) || attr(element, 'role') !== 'switch' || !hasBox(element)) return undefined;
    const [box] = boxesAround(element);
    const isOnlyIts = box && isShown(box) && !all(box, 'label').length && !closest(box, 'label');
    return isOnlyIts && all(box, '*').some((part) => part !== element && isShown(part)) ? box : undefined;
  };
  /** Where a control is clicked: on itself, or on its label or box where a page hides the one to draw its own. */
  const handleOf = (element: Element): Element | undefined => {
    if (isShown(element)) return (isTuckedAway(element) && boxesAround(element).find(isShown)) || element;
    const isLabelled = isMarked(element) || tag(element) === 'button';
    const label = isLabelled ? (switchDrawnFor(element) ?? labelsOf(element).find(isShown)) : undefined;
    if (label || !isLaidOut(element) || !hasBox(element)) return label;
    if (tag(element) === 'select' || before.isPicker(element))
      return isSized(element) && !letsMouseThrough(element) ? element : undefined;
    const isDrawnAnew = isMarked(element) || (isCombobox(element) && !closest(parentOf(element)!, '[role=combobox]'));
    return isDrawnAnew ? boxesAround(element).find(isShown) : editorAround(element);
  };
  /** Whether it only takes the keys of an editor: what it holds itself is a line of the text, or nothing. */
  const isKeyBox = (box: Element): boolean => {
    if (hasEditContext(box)) return true;
    const around = tag(box) === 'textarea' ? parentOf(box) : null;
    if (!around) return false;
    // A form that has been folded up holds more.
    const isAlone = get(around, 'children').length === 1;
    return handleOf(box) !== box || (isAlone && !isSized(around) && computedOf(around).overflow === 'hidden');
  };
  /** Of a long text, a code editor draws the lines in view. Its text can be a number, too. */
  const withoutLineNumbers = (text: string): string => {
    const numbers = (text.match(/^\d+$/gm) ?? []).map(Number);
    const [first = 1] = numbers;
    let next = first === 1 || numbers.includes(first + 1) ? first : null;
    return text.replace(/^\d+$/gm, (line) => {
      if (Number(line) !== next) return line;
      next++;
      return '';
    });
  };
  /** What draws the text for a box that only takes the keys. A form that has been sent may be hidden, and takes none. */
  const editorOf = (box: Element): Element | null =>
    isLaidOut(box) && hasBox(box) && isKeyBox(box) ? (editorAround(box) ?? parentOf(parentOf(box)!)) : null;
  /** What a person sees written in a field. */
  const heldTextOf = (field: Element): string => {
    const around = editorOf(field);
    const shown = (element: Element) => get(element as HTMLElement, 'innerText');
    if (around) return withoutLineNumbers(shown(around).replaceAll('\u200B', ''));
    const editor = before.editorIn(field)?.body ?? field;
    // Some editors write "Say something" into themselves until somebody has.
    const hints = all(editor, '[contenteditable=false]').filter(letsMouseThrough);
    return (
      get(field as HTMLInputElement, 'value') ??
      hints.map(shown).reduce((text, hint) => text.replace(hint, ''), shown(editor))
    );
  };
  /** A quantity or an amount that the page itself has put there, and nobody has typed: "1". No longer number, such as a phone's. */
  const holdsPagesNumber = (field: Element): boolean =>
    !before.hasTakenTyping(field) && /^(?!.*\d{7})\d[\d.,]{0,12}$/.test(heldTextOf(field).trim());
  const visible = (element: Element) => handleOf(element) !== undefined;
  const showsFrame = (frame: Element): boolean =>
    isShown(frame) &&
    Element.prototype.checkVisibility.call(frame, { opacityProperty: true, visibilityProperty: true });
  const inView = (element: Element): boolean => {
    const { left, top, right, bottom } = boxOf(handleOf(element) ?? element);
    return bottom > 0 && right > 0 && top < innerHeight && left < innerWidth;
  };

  /** The element and those around it. */
  const upwards = (element: Element, most = 256): Element[] => {
    const path: Element[] = [];
    for (let at: Element | null = element; at && path.length < most; at = parentOf(at)) path.push(at);
    return path;
  };
  const isOnLineOf = (field: Element, part: Element): boolean => {
    const { top, height } = boxOf(handleOf(field) ?? field);
    const line = boxOf(part);
    return line.top <= top + height / 2 && line.bottom >= top + height / 2;
  };
  const hasFrame = (element: Element): boolean => {
    const { borderBottomStyle, borderBottomWidth, boxShadow } = computedOf(element);
    return (borderBottomStyle !== 'none' && borderBottomWidth !== '0px') || boxShadow !== 'none';
  };
  /** What is drawn in one frame with a field. Beyond it stand its name, its unit and the rest of its row. */
  const frameAround = (field: Element): Element[] => {
    const boxes = isShown(field) && hasFrame(field) ? [] : boxesAround(field);
    return boxes.slice(0, Math.max(1, boxes.findIndex(hasFrame) + 1));
  };
  /** What is chosen in a list that the page draws: in the list itself, or beside its field, which stays empty. */
  const chosenText = (list: Element): string => {
    const isDrawn = (isCombobox(list) || before.roleOf(list) === 'select') && tag(list) !== 'select';
    if (!isDrawn || get(list as HTMLInputElement, 'value')) return '';
    const isField = tag(list) === 'input';
    const read = before.authoredReader(
      (part, box) => part !== box && (matches(part, `${before.OWN},svg`) || (isField && !isOnLineOf(list, part))),
      true,
    );
    const words = (isField ? frameAround(list) : [list]).map((box) => before.norm(read(box)));
    return words.find(Boolean) ?? '';
  };
  const isPage = (element: Element) => ['html', 'body'].includes(tag(element));

  /** What of its box lies on a screen of this size. */
  const clipped = (element: Element, width: number, height: number) => {
    const box = boxOf(element);
    const [x, y] = [Math.max(0, box.left), Math.max(0, box.top)];
    const [right, bottom] = [Math.min(width, box.right), Math.min(height, box.bottom)];
    return { x, y, width: Math.max(0, right - x), height: Math.max(0, bottom - y) };
  };
  const root: Element | null = get(document, 'documentElement');
  const [viewWidth, viewHeight] = [root?.clientWidth || innerWidth, root?.clientHeight || innerHeight];
  const fixedLayerOf = (element: Element) =>
    upwards(element).find((at) => /^(fixed|sticky)$/.test(computedOf(at).position));
  const alphaOf = (colour: string): number => {
    if (!colour || colour === 'transparent') return 0;
    if (colour.startsWith('rgba(')) return Number(colour.match(/[\d.]+/g)?.[3] ?? 1);
    return colour.includes('/') ? parseFloat(colour.slice(colour.lastIndexOf('/') + 1)) || 0 : 1;
  };
  const dims = (element: Element): boolean => {
    const { backgroundColor, opacity, backdropFilter } = computedOf(element);
    const alpha = alphaOf(backgroundColor);
    return (alpha > 0 && (alpha < 1 || Number(opacity) < 1)) || !['', 'none'].includes(backdropFilter);
  };
  const coverAt = (x: number, y: number) => {
    const hit = hitAt(x, y);
    if (!hit || isPage(hit)) return [];
    const { width, height } = clipped(hit, viewWidth, viewHeight);
    const layer = (width * height) / (viewWidth * viewHeight) >= OCC_PLANE && fixedLayerOf(hit);
    if (!layer) return [];
    const path = upwards(hit);
    const isDimmed = path.slice(0, Math.min(64, path.indexOf(layer) + 1)).some(dims);
    const hides = Document.prototype.elementsFromPoint
      .call(document, x, y)
      .some((other) => !isPage(other) && !contains(layer, other) && !contains(other, layer));
    return isDimmed || hides ? [{ layer, hides }] : [];
  };
  let covered: { layer: Element; hides: boolean }[] | undefined;
  const occlusion = () =>
    (covered ??= OCC_GRID.flatMap((fx) =>
      OCC_GRID.flatMap((fy) => coverAt(Math.floor(viewWidth * fx), Math.floor(viewHeight * fy))),
    ));

  /**
   * What a person hits to use this field, beside the field itself. One that lets the mouse through, or only shows its value
   * in a text above, is used by the box that the page draws around it.
   */
  const facesOf = (field: Element): Element[] => {
    const isField = before.isTextEntry(field) || /^(select|checkbox|radio)$/.test(before.roleOf(field));
    const isBoxed = handleOf(field) !== field || isCombobox(field) || (isField && letsMouseThrough(field));
    const box = isBoxed ? (boxesAround(field).at(-1) ?? editorAround(field)) : undefined;
    return [...labelsOf(field), ...(box ? [box] : [])];
  };
  /** Whether a click there is one on this control. A link in its label is a control of its own. */
  const isHit = (element: Element, x: number, y: number): boolean => {
    const hit = hitAt(x, y);
    if (!hit || contains(element, hit)) return hit !== null && !before.isOfAnother(element, hit);
    const [pressed, layer] = [before.closest(hit, INTERACTIVE), fixedLayerOf(hit)];
    const isOthers = (face: Element) => pressed && contains(face, pressed) && !contains(pressed, element);
    if (layer && !contains(layer, element)) return false;
    return facesOf(element).some((face) => contains(face, hit) && !isOthers(face));
  };
  /** The field that is used by a press on what the page draws for it. On a label, the browser presses the field itself. */
  const fieldDrawnAt = (hit: Element): Element | undefined => {
    if (closest(hit, 'label')) return undefined;
    for (let at: Element | null = hit; at && boxOf(at).height <= FIELD_HEIGHT; at = parentOf(at)) {
      const field = all(at, INTERACTIVE).find((one) => !matches(one, '[type=hidden i],[aria-hidden=true]'));
      if (!field && matches(at, 'td,th,[role=cell],[role=gridcell]')) return undefined; // the box to tick a row has its own
      if (!field) continue;
      const [{ top, height }, line] = [boxOf(field), boxOf(hit)];
      const isBeside = top + height / 2 >= line.top && top + height / 2 <= line.bottom; // words above it are its name
      return isBeside && facesOf(field).some((face) => contains(face, hit)) ? field : undefined;
    }
    return undefined;
  };
  const isHitAtMiddle = (element: Element | undefined): boolean => {
    const box = element && boxOf(element);
    if (!box || box.width <= 0 || box.height <= 0) return false;
    const within = (value: number, size: number) => Math.min(Math.max(0, value), size - 1);
    const hit = hitAt(within(box.x + box.width / 2, viewWidth), within(box.y + box.height / 2, viewHeight));
    return hit !== null && contains(element, hit);
  };
  /** A dialog built of plain boxes is known by covering the page: with its panel inside the cover, or beside it. */
  const occluderOf = (element: Element): Element | null => {
    const points = occlusion();
    if (points.length < OCC_MIN) return null;
    const path = upwards(element);
    const around = points.map(({ layer }) => layer).filter((layer) => path.includes(layer));
    const overlay = around.find((layer) => around.filter((other) => other === layer).length >= OCC_MIN);
    if (overlay) return overlay;
    const hiding = points.filter(({ layer, hides }) => hides && !path.includes(layer));
    if (hiding.length < OCC_MIN || !(isHitAtMiddle(handleOf(element)) || isHitAtMiddle(fixedLayerOf(element))))
      return null;
    const aroundBackdrop = upwards(hiding.at(-1)!.layer);
    const stop = path.findIndex((at, step) => step > 0 && (isPage(at) || aroundBackdrop.includes(at)));
    return path.at(stop < 0 ? -1 : stop - 1)!;
  };
  const dialogOf = (element: Element) =>
    upwards(element).find((at) => matches(at, DIALOG_ROOTS)) ?? occluderOf(element);

  /** The elements around something that typing over them would destroy. Each is looked at and marked once. */
  const sceneryAmong = (roots: Element[]): Set<Element> => {
    const [seen, scenery] = [new Set<Element>(), new Set<Element>()];
    for (const host of roots) {
      if (seen.has(host)) continue;
      for (const element of [host, ...all(host, '*')]) {
        seen.add(element);
        if (!before.isFormControl(element) && !before.ceAttr(element) && !before.credentialSignals(element)) continue;
        for (let at = parentOf(element); at && !scenery.has(at); at = parentOf(at)) scenery.add(at);
      }
    }
    return scenery;
  };
  /** In the order of the page. Who needs only the first ones takes only those: a large page has thousands. */
  const candidateElements = function* (): Generator<Element> {
    const scenery = sceneryAmong(all(document, INTERACTIVE).filter(isEditingHost));
    const isControl = (element: Element) =>
      matches(element, INTERACTIVE)
        ? !(scenery.has(element) && isEditingHost(element))
        : before.editorIn(element) !== undefined;
    const isPart = before.partSeeker();
    for (const element of before.elementsIn(document)) if (isPart(element) || isControl(element)) yield element;
  };

  const describe = (element: Element, index: number) => ({
    index,
    role: before.roleOf(element),
    name: before.nameOf(element),
    inputType: before.inputType(element),
    credential: before.credentialOf(element),
    disabled: before.disabledOf(element),
    inViewport: inView(element),
    inDialog: dialogOf(element) !== null,
    checked: before.checkedOf(element),
  });

  return {
    ...before,
    handleOf,
    isKeyBox,
    editorOf,
    heldTextOf,
    holdsPagesNumber,
    visible,
    showsFrame,
    isHit,
    fieldDrawnAt,
    clipped,
    isOnLineOf,
    chosenText,
    dialogOf,
    sceneryAmong,
    candidateElements,
    describe,
  };
};
