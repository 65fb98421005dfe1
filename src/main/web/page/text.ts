import type { PageSample } from './contract.ts';
import type { Prelude } from './pictures.ts';

/** The text that a person sees, without what they have typed. */
export const text = (page: Prelude, max: number): PageSample => {
  const { get, computedOf } = page;
  const WITHHELD_BOX = '[a box the user types into — contents withheld by Halvek Evu]';
  const [boxes, aboveBox] = [new Set<Element>(), new Set<Element>()];

  /** Only what lies around a box is put together here; the browser renders the rest. */
  const render = (element: Element): string => {
    const keepsSpace = computedOf(element).whiteSpace.startsWith('pre');
    const pieces: string[] = [];
    let tail = '';
    const add = (piece: string) => {
      pieces.push(piece);
      tail = (tail + piece.slice(-2)).slice(-2);
    };
    const breakLines = (count: number) => {
      if (tail) add('\n'.repeat(Math.max(0, count - /\n*$/.exec(tail)![0].length)));
    };
    for (const child of get(element, 'childNodes')) {
      if (child instanceof Text) {
        if (keepsSpace) add(child.data);
        else if (child.data.trim() || /[^\n ]$/.test(tail)) add(child.data.replace(/\s+/g, ' '));
      }
      if (!(child instanceof Element)) continue;
      const { display, contentVisibility } = computedOf(child);
      const isDrawn = () => Element.prototype.checkVisibility.call(child, { visibilityProperty: true });
      if (display !== 'contents' && (contentVisibility === 'hidden' || !isDrawn())) continue;
      const breaks = /^(inline|contents$|none$)/.test(display) ? 0 : page.tag(child) === 'p' ? 2 : 1;
      breakLines(breaks);
      if (boxes.has(child)) add(WITHHELD_BOX);
      else add(aboveBox.has(child) || !(child instanceof HTMLElement) ? render(child) : get(child, 'innerText'));
      breakLines(breaks);
    }
    return pieces.join('');
  };

  const read = (body: HTMLElement | null): string => {
    if (!body) return '';
    if (page.isDesignMode || page.mayHoldTypedText(body)) return WITHHELD_BOX;
    for (const element of page.all(body, '*')) {
      if (!page.mayHoldTypedText(element)) continue;
      boxes.add(element);
      for (let at = page.parentOf(element); at && !aboveBox.has(at) && !boxes.has(at); at = page.parentOf(at)) {
        aboveBox.add(at);
      }
    }
    if (boxes.size === 0) return body.innerText;
    const lines = render(body).split('\n');
    return lines
      .map((line) => line.trimEnd())
      .join('\n')
      .trimEnd();
  };

  const whole = read(get(document, 'body')).replace(/\n{3,}/g, '\n\n');
  return {
    url: location.href,
    title: get(document, 'title'),
    text: whole.slice(0, max),
    digest: page.fingerprint(whole),
    isParsing: get(document, 'readyState') === 'loading',
  };
};
