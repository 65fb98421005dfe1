import type { OverlayConfig, OverlayPin, Rect } from './contract.ts';

interface Pick {
  kind: 'element' | 'region';
  rect: Rect;
  point: { x: number; y: number };
  element: Element | null;
}

/**
 * Lets the person pin comments to the page: a click picks an element, a drag a region, and a small field takes the
 * comment. Each goes to the main process as one line of the console. Nothing that the page does reaches this code.
 */
export const overlay = ({ prefix, styleKeys, apiKey, credentialField }: OverlayConfig): true => {
  const REDACTED = '[REDACTED]';
  const apiSymbol = Symbol.for(apiKey);
  if (apiSymbol in globalThis) return true;
  const credentials = new RegExp(credentialField.source, credentialField.flags);

  // What is drawn

  const make = <K extends keyof HTMLElementTagNameMap>(tag: K, className: string, parent: ParentNode) => {
    const element = document.createElement(tag);
    element.className = className;
    parent.append(element);
    return element;
  };
  const host = document.createElement('evu-annotations');
  host.style.cssText =
    'all: initial; position: fixed; left: 0; top: 0; width: 0; height: 0; z-index: 2147483647; pointer-events: none';
  const root = host.attachShadow({ mode: 'closed' });
  const sheet = new CSSStyleSheet(); // a page's policy may forbid style elements
  sheet.replaceSync(`
    * { box-sizing: border-box; }
    .frame { position: fixed; border-radius: 3px; pointer-events: none; }
    .hover { outline: 2px solid #3b82f6; background: rgb(59 130 246 / 0.12); }
    .selection { outline: 2px solid #34d399; }
    .drag { outline: 2px dashed #3b82f6; background: rgb(59 130 246 / 0.12); }
    .pin {
      position: fixed; width: 22px; height: 22px; border-radius: 50%; display: grid; place-items: center;
      background: #34d399; color: #04140d; border: 2px solid #04140d; font: 600 11px/1 system-ui, sans-serif;
      pointer-events: none;
    }
    .pill {
      position: fixed; width: 320px; display: flex; gap: 6px; padding: 5px 5px 5px 14px; border-radius: 20px;
      background: #16181d; border: 1px solid #3a3f4a; box-shadow: 0 8px 30px rgb(0 0 0 / 0.45); pointer-events: auto;
    }
    .pill input {
      flex: 1; min-width: 0; border: 0; outline: 0; background: none; color: #f4f5f7; font: 13px/28px system-ui, sans-serif;
    }
    .pill button {
      width: 28px; height: 28px; border: 0; border-radius: 50%; background: #34d399; color: #04140d;
      font: 600 15px/1 system-ui, sans-serif; cursor: pointer;
    }
    .pill button:disabled { opacity: 0.35; cursor: default; }
    [hidden] { display: none !important; }`);
  root.adoptedStyleSheets = [sheet];
  const hover = make('div', 'frame hover', root);
  const selection = make('div', 'frame selection', root);
  const dragBox = make('div', 'frame drag', root);
  const badges = make('div', '', root);
  const pill = make('div', 'pill', root);
  const field = make('input', '', pill);
  Object.assign(field, { maxLength: 2000, placeholder: 'Add a comment...', ariaLabel: 'Comment' });
  const saveButton = make('button', '', pill);
  Object.assign(saveButton, { type: 'button', textContent: '↑', ariaLabel: 'Save comment' });
  for (const part of [hover, selection, dragBox, pill]) part.hidden = true;

  const attach = () => {
    if (!host.isConnected) (document.documentElement ?? document).append(host);
  };
  attach();

  const px = (value: number) => `${value}px`;
  const outline = (frame: HTMLElement, rect: Rect | null | undefined) => {
    frame.hidden = !rect;
    if (!rect) return;
    const { x, y, width, height } = rect;
    Object.assign(frame.style, { left: px(x), top: px(y), width: px(width), height: px(height) });
  };
  const boxOf = (element: Element): Rect => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return { x, y, width, height };
  };

  // What the main process is told of an element

  const matchesOne = (selector: string) => {
    try {
      return document.querySelectorAll(selector).length === 1;
    } catch {
      return false;
    }
  };
  /** What the page's authors keep stable. */
  const anchorOf = (element: Element): string | undefined => {
    const candidates = element.id ? [`#${CSS.escape(element.id)}`] : [];
    for (const name of ['data-testid', 'data-test', 'data-cy', 'data-qa']) {
      const value = element.getAttribute(name);
      if (value) candidates.push(`[${name}="${value.replace(/["\\]/g, '\\$&')}"]`);
    }
    return candidates.find(matchesOne);
  };
  const stepTo = (element: Element): string => {
    const stable = (name: string) => /^[a-z][\w-]{1,40}$/i.test(name) && !/\d{3}/.test(name);
    const className = Array.from(element.classList).find(stable);
    const step = element.localName + (className ? `.${CSS.escape(className)}` : '');
    const alike = Array.from(element.parentElement?.children ?? []).filter(
      (child) => child.localName === element.localName,
    );
    const rivals = className ? alike.filter((child) => child.classList.contains(className)) : alike;
    return rivals.length > 1 ? `${step}:nth-of-type(${alike.indexOf(element) + 1})` : step;
  };
  const cssSelector = (element: Element): string => {
    const steps: string[] = [];
    for (let at: Element | null = element; at && steps.length < 12; at = at.parentElement) {
      const anchor = anchorOf(at);
      steps.unshift(anchor ?? (at === document.documentElement ? 'html' : stepTo(at)));
      if (anchor || matchesOne(steps.join(' > '))) break;
    }
    return steps.join(' > ');
  };

  const isCredentialField = (element: Element) => {
    if (!/^(input|textarea)$/.test(element.localName)) return false;
    const type = (element.getAttribute('type') ?? '').trim().toLowerCase();
    const isText = !/^(submit|button|reset|image|checkbox|radio)$/.test(type);
    if (element.localName === 'input' && !isText) return false;
    return ['name', 'id', 'autocomplete', 'aria-label'].some((name) =>
      credentials.test((element.getAttribute(name) ?? '').replace(/([a-z\d])([A-Z])/g, '$1 $2')),
    );
  };
  const redactedHtml = (element: Element) => {
    const copy = element.cloneNode(true) as Element;
    for (const part of [copy, ...copy.querySelectorAll('*')]) {
      const isHidden = /^(password|hidden)$/i.test(part.getAttribute('type') ?? '') && part.localName === 'input';
      if (part.localName === 'script') part.textContent = REDACTED;
      else if (!isHidden && !isCredentialField(part)) continue;
      else if (part.localName === 'textarea') part.textContent = REDACTED;
      else if (part.hasAttribute('value')) part.setAttribute('value', REDACTED);
    }
    return copy.outerHTML;
  };
  const oneLine = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim();
  const redactedText = (element: Element) => {
    if (isCredentialField(element)) return REDACTED;
    let text = oneLine((element as HTMLElement).innerText ?? element.textContent);
    for (const area of element.querySelectorAll('textarea')) {
      const secret = isCredentialField(area) && oneLine(area.value || area.textContent);
      if (secret) text = text.replaceAll(secret, REDACTED);
    }
    return text;
  };
  const describe = (element: Element) => {
    const computed = getComputedStyle(element);
    return {
      selector: cssSelector(element),
      tag: element.localName,
      text: redactedText(element).slice(0, 1000),
      html: redactedHtml(element).slice(0, 50_000),
      styles: Object.fromEntries(styleKeys.map((key) => [key, computed.getPropertyValue(key).slice(0, 200)])),
    };
  };

  // Picking and commenting

  let enabled = false;
  let pins: OverlayPin[] = [];
  let picked: Pick | null = null;
  let drag: { x: number; y: number; moved: boolean } | null = null;
  let cursorBefore: string | undefined;
  let failSafe: ReturnType<typeof setTimeout> | undefined;

  const pickAt = (x: number, y: number): Element | undefined => {
    const found = document.elementsFromPoint(x, y).find((element) => element !== host);
    return found === document.documentElement ? (document.body ?? found) : found;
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
      pageTitle: document.title ?? '',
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

  // Pins

  const find = (selector: string | null) => {
    try {
      return selector === null ? null : document.querySelector(selector);
    } catch {
      return null;
    }
  };
  const placePins = () => {
    attach();
    for (const [at, { selector, docRect }] of pins.entries()) {
      const element = find(selector);
      const { x, y } = element ? boxOf(element) : { x: docRect.x - scrollX, y: docRect.y - scrollY };
      const badge = badges.children[at] as HTMLElement;
      Object.assign(badge.style, {
        left: px(Math.round(Math.max(2, x - 11))),
        top: px(Math.round(Math.max(2, y - 11))),
      });
    }
    if (picked?.element?.isConnected) outline(selection, boxOf(picked.element));
  };
  let isPlacing = false;
  const placeSoon = () => {
    if (isPlacing) return;
    isPlacing = true;
    requestAnimationFrame(() => {
      isPlacing = false;
      placePins();
    });
  };
  addEventListener('scroll', placeSoon, { capture: true, passive: true });
  addEventListener('resize', placeSoon);
  setInterval(() => pins.length > 0 && placePins(), 500); // pages also move things without a scroll

  const api = {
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
    render(list: OverlayPin[]) {
      pins = Array.isArray(list) ? list.slice(0, 500) : [];
      badges.replaceChildren();
      for (const { index } of pins) make('div', 'pin', badges).textContent = `${index}`;
      placePins();
      show();
      return pins.length;
    },
    show,
    cancel: closePill,
    pinCount: () => badges.childElementCount,
  };
  Object.defineProperty(globalThis, apiSymbol, { value: api, configurable: true });
  return true;
};
