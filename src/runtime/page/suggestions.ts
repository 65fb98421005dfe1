import type { Hands, PageCalls } from './contract.ts';

declare const evuHands: Hands;

/**
 * Runs in every document. The browser shows what a field suggests (`<datalist>`) in its own tabs only, so it is drawn here,
 * for the person alone. Whoever looks at the page by a script, as agents do, finds it as if nothing lay over it.
 */
export const suggest: PageCalls['suggest'] = () => {
  let field: HTMLInputElement | undefined;
  let box: HTMLElement | undefined;
  let rows: HTMLElement[] = [];
  let chosen = -1;
  /** What was taken from the list, until the browser tells the page of that change a second time. */
  let taken: { field: HTMLInputElement; value: string } | undefined;
  let swallowsClick = false;

  const isPersons = () => evuHands.writer() === 'person';
  /** Listens only while there is a list: a page that is busy does not scroll beside such a listener. */
  const scroll = (event: WheelEvent) => {
    if (rowAt(event) < 0) return;
    rows[0]!.parentElement!.scrollTop += event.deltaY;
    consume(event);
  };
  const close = () => {
    document.documentElement?.removeEventListener('wheel', scroll, { capture: true });
    box?.remove();
    [field, box, rows, chosen] = [undefined, undefined, [], -1];
  };
  const mark = (row: number) => {
    chosen = row;
    for (const [at, { style }] of rows.entries()) style.background = at === row ? 'rgb(128 128 128 / 0.3)' : 'none';
    rows[row]?.scrollIntoView({ block: 'nearest' });
  };

  const open = (input: HTMLInputElement) => {
    close();
    const typed = input.value.toLowerCase();
    const options = Array.from(input.list?.options ?? []).filter(
      ({ value, label, disabled }) => value && !disabled && `${value}\n${label}`.toLowerCase().includes(typed),
    );
    if (options.length === 0 || (options.length === 1 && options[0]!.value === input.value)) return;
    const { left, top, bottom, width } = input.getBoundingClientRect();
    const isBelow = innerHeight - bottom >= Math.min(top, 200);
    const host = document.createElement('div');
    const list = document.createElement('div');
    host.popover = 'manual';
    host.style.cssText = `all: initial; position: fixed; pointer-events: none; left: ${left}px; min-width: ${width}px;
      ${isBelow ? `top: ${bottom}px` : `bottom: ${innerHeight - top}px`}`;
    list.style.cssText = `box-sizing: border-box; max-height: ${Math.min(300, isBelow ? innerHeight - bottom : top)}px;
      overflow: hidden; border: 1px solid GrayText; background: Canvas; color: CanvasText; font: 13px system-ui;
      color-scheme: ${getComputedStyle(input).colorScheme}`;
    rows = options.map(({ value, label }) => {
      const row = document.createElement('div');
      row.style.cssText = 'padding: 4px 8px; white-space: pre';
      row.textContent = label && label !== value ? `${value}   ${label}` : value;
      row.dataset.value = value;
      return row;
    });
    list.append(...rows);
    host.attachShadow({ mode: 'closed' }).append(list);
    document.documentElement.append(host);
    document.documentElement.addEventListener('wheel', scroll, { capture: true, passive: false });
    host.showPopover();
    [field, box] = [input, host];
  };

  const take = (row: number) => {
    const [input, value] = [field!, rows[row]!.dataset.value!];
    taken = undefined;
    input.select();
    document.execCommand('insertText', false, value);
    close();
    input.dispatchEvent(new Event('change', { bubbles: true }));
    taken = { field: input, value: input.value };
  };

  const consume = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const fieldOf = (event: Event) => {
    const [target] = event.composedPath();
    if (!(target instanceof HTMLInputElement) || !target.list || target.readOnly) return undefined;
    return /^(email|number|search|tel|text|url)$/.test(target.type) ? target : undefined; // sliders and such show their own
  };
  const listen = <Type extends keyof WindowEventMap>(type: Type, hear: (event: WindowEventMap[Type]) => void) =>
    addEventListener(type, (event) => event.isTrusted && hear(event), { capture: true, passive: false });

  listen('keydown', (event) => {
    const { key } = event;
    swallowsClick = false; // a key can click, too
    if (!isPersons() || event.isComposing) return close();
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    if (!field) {
      const input = step && fieldOf(event);
      if (input && input.type !== 'number') open(input);
      if (field) consume(event);
      return;
    }
    if (step) mark(((chosen + 1 + step + rows.length + 1) % (rows.length + 1)) - 1);
    else if (key === 'Enter' && chosen >= 0) take(chosen);
    else if (key === 'Escape') close();
    else {
      if (key === 'Tab' && chosen >= 0) take(chosen);
      if (key === 'Enter' || key === 'Tab') close();
      return;
    }
    consume(event);
  });
  listen('input', (event) => {
    const input = fieldOf(event);
    if (input && isPersons()) open(input);
  });
  listen('change', (event) => {
    const { field: input, value } = taken ?? {};
    if (event.target !== input) return;
    taken = undefined;
    if (input?.value === value) event.stopImmediatePropagation();
  });

  const rowAt = ({ clientX: x, clientY: y }: MouseEvent) =>
    rows.findIndex((row) => {
      const { left, right, top, bottom } = row.getBoundingClientRect();
      return x >= left && x < right && y >= top && y < bottom;
    });
  listen('pointermove', (event) => field && rowAt(event) >= 0 && mark(rowAt(event)));
  listen('pointerdown', (event) => {
    const row = isPersons() ? rowAt(event) : -1;
    swallowsClick = row >= 0;
    if (row >= 0) take(row);
    else close();
  });
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'] as const)
    listen(type, (event) => swallowsClick && consume(event));
  listen('click', (event) => {
    const input = fieldOf(event);
    if (input && isPersons()) open(input);
  });
  for (const type of ['focusout', 'scroll', 'resize'] as const) listen(type, close);
};
