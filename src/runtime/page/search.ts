import type { Wish } from './contract.ts';

interface Searched extends HTMLElement {
  searchBar?: HTMLElement & { next(found: string): Promise<Wish | null> };
}

/**
 * Runs in the window's page, on the element of a view: the bar lies over it, so the page in there, and whoever reads that, never
 * meets it. Settles with what the person wants to find next; with null when the bar is closed. The first call opens it.
 */
export const nextWish = function (this: Searched, found?: string): Promise<Wish | null> | null {
  if (found !== undefined) return this.searchBar?.next(found) ?? null;
  let wish: Wish | undefined;
  let grant: ((wish: Wish | null) => void) | undefined;
  const tell = (next: Wish | null) => {
    wish = next ?? undefined;
    if (!grant) return;
    grant(next);
    [wish, grant] = [undefined, undefined];
  };
  const field = document.createElement('input');
  const count = document.createElement('output');
  const button = document.createElement('button');
  const bar = Object.assign(document.createElement('div'), {
    focus: () => {
      field.focus();
      field.select();
    },
    place: () => {
      const { left, top, width } = this.getBoundingClientRect();
      bar.style.translate = `calc(${left + width - 16}px - 100%) ${top + 8}px`;
      bar.style.maxWidth = `${width - 24}px`;
    },
    remove: () => {
      const hadKeyboard = bar.contains(document.activeElement);
      this.searchBar = undefined;
      HTMLElement.prototype.remove.call(bar);
      if (hadKeyboard) this.focus();
      tell(null);
    },
    /** The page is another one. If they type here, that would get their next letters. */
    leave: () => {
      if (bar.contains(document.activeElement)) count.textContent = '';
      else bar.remove();
    },
    next: (text: string) => {
      count.textContent = text;
      return new Promise<Wish | null>((resolve) => {
        grant = resolve;
        if (wish) tell(wish);
      });
    },
  });
  bar.style.cssText = `position: fixed; left: 0; top: 0; display: flex; align-items: center; gap: 8px; padding: 4px 4px 4px 8px;
    border: 1px solid var(--color-line-strong); border-radius: 8px; background: var(--color-raised);
    box-shadow: var(--shadow-menu); color: var(--color-muted); font: 12px var(--font-sans)`;
  field.style.cssText = 'width: 200px; min-width: 0; color: var(--color-ink); outline: none';
  count.style.cssText = 'min-width: 48px; text-align: right; font-variant-numeric: tabular-nums';
  button.style.cssText = 'width: 24px; height: 24px';
  const isEnglish = document.documentElement.lang === 'en';
  field.ariaLabel = field.placeholder = isEnglish ? 'Find in page' : 'Procurar na página';
  button.ariaLabel = isEnglish ? 'Close' : 'Fechar';
  button.textContent = '✕';
  button.onclick = () => bar.remove();
  field.oninput = () => tell({ text: field.value, step: 'stay' });
  bar.onkeydown = (event) => {
    const letter = event.ctrlKey || event.metaKey ? event.key.toLowerCase() : '';
    const isNext = event.key === 'F3' || letter === 'g';
    if (event.key === 'Escape') bar.remove();
    else if (letter === 'f') bar.focus();
    else if (isNext || (event.key === 'Enter' && event.target === field && !event.isComposing))
      tell({ text: field.value, step: event.shiftKey ? 'back' : 'on' });
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  bar.append(field, count, button);
  document.body.append(bar);
  this.searchBar = bar;
  bar.place();
  bar.focus();
  return bar.next('');
};
