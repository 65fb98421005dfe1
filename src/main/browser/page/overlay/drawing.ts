import type { Rect } from '../contract.ts';

/** What the overlay draws, in a tree of its own that the page can neither see nor style. */
export const drawing = () => {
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

  return { host, hover, selection, dragBox, badges, pill, field, saveButton, attach, make, px, outline, boxOf };
};

export type Drawing = ReturnType<typeof drawing>;
