import type { Rect } from '../contract.ts';
import type { Describe } from './description.ts';
import type { Drawing } from './drawing.ts';

interface Pick {
  kind: 'element' | 'region';
  rect: Rect;
  point: { x: number; y: number };
  element: Element | null;
}

/** A click picks an element, a drag a region. Then a small field takes the comment. */
export const picking = (drawing: Drawing, describe: Describe, prefix: string) => {
  const { host, hover, selection, dragBox, pill, field, saveButton, px, outline, boxOf } = drawing;
  let enabled = false;
  let picked: Pick | null = null;
  let drag: { x: number; y: number; moved: boolean } | null = null;
  let cursorBefore: string | undefined;
  let failSafe: ReturnType<typeof setTimeout> | undefined;

  /** In a web component, what it has drawn there; where bare words fill its slot, the element in which they were written. */
  const innermost = (element: Element, x: number, y: number): Element => {
    const inner = element.shadowRoot?.elementFromPoint(x, y);
    return inner && element.shadowRoot!.contains(inner) ? innermost(inner, x, y) : element;
  };
  const pickAt = (x: number, y: number): Element | undefined => {
    const found = document.elementsFromPoint(x, y).find((element) => element !== host);
    return found === document.documentElement ? (document.body ?? found) : found && innermost(found, x, y);
  };

  const closePill = () => {
    picked = null;
    pill.hidden = selection.hidden = true;
    field.blur();
  };
  const openPill = (pick: Pick) => {
    picked = pick;
    hover.hidden = true;
    outline(selection, pick.rect);
    field.value = '';
    saveButton.disabled = true;
    pill.hidden = false;
    const { x, y, height } = pick.rect;
    const [w, h] = [pill.offsetWidth || 320, pill.offsetHeight || 40];
    let top = y + height + 8;
    if (top + h > innerHeight - 8) top = y - h - 8;
    if (top < 8) top = Math.min(Math.max(8, y + 8), Math.max(8, innerHeight - h - 8));
    const left = Math.min(Math.max(8, x), Math.max(8, innerWidth - w - 8));
    Object.assign(pill.style, { left: px(left), top: px(top) });
    setTimeout(() => field.focus());
  };

  const show = (): true => {
    clearTimeout(failSafe);
    host.style.visibility = 'visible';
    return true;
  };

  const save = () => {
    const comment = field.value.trim();
    if (!picked || !comment) return;
    const element = picked.element?.isConnected ? picked.element : null;
    const payload = {
      t: 'annotation',
      kind: element ? 'element' : 'region',
      comment,
      pageUrl: location.href,
      pageTitle: String(document.title).slice(0, 300).toWellFormed(),
      point: picked.point,
      rect: element ? boxOf(element) : picked.rect,
      scroll: { x: scrollX, y: scrollY },
      viewport: { width: innerWidth, height: innerHeight, dpr: devicePixelRatio || 1 },
      element: element && describe(element),
    };
    closePill();
    host.style.visibility = 'hidden'; // a picture of the page is taken now
    failSafe = setTimeout(show, 2000);
    requestAnimationFrame(() => requestAnimationFrame(() => console.log(prefix + JSON.stringify(payload))));
  };

  const isOurs = (event: Event) => event.target === host || event.composedPath().includes(host);
  const swallow = (event: Event) => {
    if (event.cancelable) event.preventDefault();
    event.stopImmediatePropagation();
  };

  const onPress = (event: PointerEvent) => {
    closePill();
    drag = { x: event.clientX, y: event.clientY, moved: false };
  };
  const onRelease = ({ clientX: x, clientY: y }: PointerEvent) => {
    if (!drag) return;
    const { moved, ...start } = drag;
    drag = null;
    dragBox.hidden = true;
    if (moved) return openPill({ kind: 'region', rect: spanOf(start, { x, y }), point: start, element: null });
    const element = pickAt(x, y);
    if (element) openPill({ kind: 'element', rect: boxOf(element), point: { x, y }, element });
  };
  const spanOf = (a: { x: number; y: number }, b: { x: number; y: number }): Rect => ({
    x: Math.min(a.x, b.x),
    y: Math.min(a.y, b.y),
    width: Math.abs(a.x - b.x),
    height: Math.abs(a.y - b.y),
  });

  const gestures = [
    'pointerdown',
    'pointerup',
    'mousedown',
    'mouseup',
    'click',
    'dblclick',
    'auxclick',
    'contextmenu',
    'touchstart',
    'touchend',
  ];
  for (const type of gestures) {
    const onGesture = (event: Event) => {
      if (!enabled || isOurs(event)) return;
      swallow(event);
      if (!event.isTrusted || !(event instanceof PointerEvent) || event.button !== 0) return;
      if (type === 'pointerdown') onPress(event);
      if (type === 'pointerup') onRelease(event);
    };
    addEventListener(type, onGesture, { capture: true, passive: false });
  }
  addEventListener(
    'pointermove',
    (event) => {
      if (!enabled || !event.isTrusted) return;
      const at = { x: event.clientX, y: event.clientY };
      if (drag) {
        drag.moved ||= Math.hypot(at.x - drag.x, at.y - drag.y) > 5;
        if (drag.moved) outline(dragBox, spanOf(drag, at));
        if (drag.moved) hover.hidden = true;
        return;
      }
      const element = picked || isOurs(event) ? undefined : pickAt(at.x, at.y);
      outline(hover, element && boxOf(element));
    },
    true,
  );
  addEventListener(
    'keydown',
    (event) => {
      if (!enabled || !picked || event.key !== 'Escape' || isOurs(event)) return;
      swallow(event);
      closePill();
    },
    true,
  );
  field.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && !event.isComposing) save();
    if (event.key === 'Escape') closePill();
  });
  field.addEventListener('input', () => (saveButton.disabled = !field.value.trim()));
  for (const type of ['keydown', 'keyup', 'keypress', 'input', 'beforeinput']) {
    field.addEventListener(type, (event) => event.stopPropagation());
  }
  saveButton.addEventListener('click', save);

  return {
    setMode(on: boolean) {
      const { style } = document.documentElement;
      if (on) {
        cursorBefore ??= style.cursor;
        style.cursor = 'crosshair';
      } else {
        closePill();
        drag = null;
        hover.hidden = dragBox.hidden = true;
        if (cursorBefore !== undefined) style.cursor = cursorBefore;
        cursorBefore = undefined;
      }
      return (enabled = on);
    },
    show,
    cancel: closePill,
    /** The page has moved what is picked. */
    follow() {
      if (picked?.element?.isConnected) outline(selection, boxOf(picked.element));
    },
  };
};

export type Picking = ReturnType<typeof picking>;
