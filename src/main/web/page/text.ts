import type { PageSample } from './contract.ts';
import type { Prelude } from './pictures.ts';

/** The text that a person sees, without what they have typed. */
export const text = (page: Prelude, max: number, withheldBox: string): PageSample => {
  const { get } = page;
  /** What is told in place of an element, or is read from the frame that it holds. */
  const instead = new Map<Element, string>();
  const aboveThose = new Set<Element>();

  const render = page.reader(instead, aboveThose);

  let isParsing = false;
  const read = (document: Document): string => {
    isParsing ||= get(document, 'readyState') === 'loading';
    const body = get(document, 'body');
    if (!body) return '';
    if (page.isEditable(document)) return withheldBox;
    let isPlain = !page.isDeep(body);
    const special = new Set(page.all(body, 'select,iframe,frame,embed,object')); // asking each element costs more
    for (const part of page.all(body, '*')) {
      const element = (page.hasTakenTyping(part) && page.editorOf(part)) || part;
      if (element !== part || page.mayHoldTypedText(element)) instead.set(element, withheldBox);
      else if (!special.has(element)) continue;
      else if (page.isClosedList(element)) instead.set(element, page.chosenIn(element).join(', '));
      else if (page.isFrame(element) && page.visible(element)) instead.set(element, frameText(element));
      else continue;
      isPlain = false;
      for (let at = page.parentOf(element); at && !aboveThose.has(at) && !instead.has(at); at = page.parentOf(at)) {
        aboveThose.add(at);
      }
    }
    if (isPlain) return get(body, 'innerText');
    const lines = render(body).split('\n');
    return lines
      .map((line) => line.trimEnd())
      .join('\n')
      .trimEnd();
  };
  const frameText = (frame: Element): string => {
    const inner = page.documentIn(frame);
    return inner ? read(inner) : '[frame: not shown]';
  };

  const whole = read(document).replace(/\n{3,}/g, '\n\n');
  return {
    url: location.href,
    title: get(document, 'title').slice(0, 300).toWellFormed(),
    text: whole.slice(0, max),
    digest: page.fingerprint(whole),
    isParsing,
    hasControls: whole.length < 300 && page.all(document, 'a[href],button,input,select,textarea').some(page.visible),
  };
};
