const isCut = ({ scrollWidth, clientWidth, scrollHeight, clientHeight }: Element) =>
  scrollWidth > clientWidth || scrollHeight > clientHeight;

/** Shows a text that has no room as a tooltip while the pointer is on it, unless a tooltip says more already. */
export const explainCutTexts = (): void => {
  let explained: HTMLElement | null = null;
  document.addEventListener('pointerover', ({ target }) => {
    const text = (target as Element).closest<HTMLElement>('.cut, .truncate, .line-clamp-2');
    if (text === explained) return;
    explained?.removeAttribute('title');
    explained = text && !text.closest('[title]') && isCut(text) ? text : null;
    if (explained) explained.title = explained.textContent;
  });
};
