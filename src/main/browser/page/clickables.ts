import type { Hands } from '../../../runtime/page/contract.ts';
import type { Drawn } from '../../../runtime/page/hands/drawn.ts';
import type { ActivationFacts, ActivationTarget, Clickable, PageProbe, TargetVerdict } from './contract.ts';

interface Listed extends Clickable {
  element: Element;
  box: DOMRect;
}
type List = (page: Drawn) => Listed[];

/** The clickable elements on the screen, in the order of the document. */
export const listClickables: List = (page) => {
  const attribute = (element: Element, name: string) => (element.getAttribute(name) ?? '').trim();
  const read = page.reader();
  const textOf = (element: Element | null | undefined) => (element ? read(element).trim() : '');
  const named = (id: string, beside: Element) => (beside.getRootNode() as Document | ShadowRoot).getElementById(id);

  const { evuHands } = globalThis as { evuHands?: Hands };
  /** Never what somebody has typed: it may be a password, also where the page has made a button of its field. */
  const labelOf = (element: Element): string => {
    const type = (element.getAttribute('type') ?? '').toLowerCase();
    const isInput = element instanceof HTMLInputElement && !evuHands?.hasTakenTyping(element);
    const isButton = isInput && ['submit', 'reset', 'button'].includes(type);
    const label =
      textOf(element) ||
      textOf((element as HTMLInputElement).labels?.[0]) ||
      attribute(element, 'aria-label') ||
      textOf(named(element.getAttribute('aria-labelledby') ?? '', element)) ||
      (isButton && element.value.trim()) ||
      attribute(element, 'placeholder') ||
      attribute(element, 'title') ||
      attribute(element, 'alt') ||
      `${element.localName} ${attribute(element, 'type')}`.trim();
    return label.slice(0, 60).toWellFormed();
  };

  const factsOf = (element: Element): ActivationFacts => {
    const tag = element.localName;
    const type = attribute(element, 'type').toLowerCase();
    const form = (element as HTMLInputElement).form ?? page.closest(element, 'form');
    return {
      tag,
      type,
      role: attribute(element, 'role').toLowerCase(),
      href: element instanceof HTMLAnchorElement && element.hasAttribute('href') ? element.href : '',
      download: element.hasAttribute('download'),
      target: attribute(element, 'target'),
      inForm: form !== null,
      formMethod: form ? (form.getAttribute('method') || 'get').toLowerCase() : '',
      submitter:
        (tag === 'button' && form !== null && ['', 'submit'].includes(type)) ||
        (tag === 'input' && ['submit', 'image'].includes(type)),
      formaction: element.hasAttribute('formaction'),
      inlineHandler: page.closest(element, '[onclick]') !== null,
      disabled: element.matches(':disabled') || attribute(element, 'aria-disabled') === 'true',
    };
  };

  const list: Listed[] = [];
  for (const element of page.all(document, 'a,button,input,select,textarea,[role=button],[onclick]')) {
    const box = element.getBoundingClientRect();
    if (box.width < 4 || box.height < 4 || box.bottom < 0 || box.top > innerHeight) continue;
    const label = labelOf(element);
    const facts = factsOf(element);
    const { tag, type, role, href, download, disabled, submitter } = facts;
    list.push({
      element,
      box,
      label,
      facts,
      fp: [tag, type, role, label, href, ...[download, disabled, submitter].map(Number)].join('|'),
      x: Math.round(box.x + box.width / 2),
      y: Math.round(box.y + box.height / 2),
    });
    if (list.length === 40) break;
  }
  return list;
};

export const probe = (page: Drawn, list: List): PageProbe => ({
  title: String(document.title).slice(0, 300).toWellFormed(), // the page may have a form of this name
  url: location.href,
  text: (document.body ? page.reader()(document.body) : '')
    .replace(/\n{3,}/g, '\n\n')
    .trimEnd()
    .slice(0, 4000)
    .toWellFormed(),
  clickables: list(page).map(({ label, x, y, facts, fp }) => ({ label, x, y, facts, fp })),
});

/** Whether what was listed earlier is still there, the same, and on top. */
export const verify = (page: Drawn, list: List, { index, x, y, fp }: ActivationTarget): TargetVerdict => {
  const found = list(page)[index];
  if (!found) return { ok: false, reason: 'gone' };
  const { element, box, label, facts } = found;
  if (found.fp !== fp) return { ok: false, reason: 'changed' };
  if (x < box.left || x > box.right || y < box.top || y > box.bottom) return { ok: false, reason: 'moved' };
  if (typeof document.elementFromPoint !== 'function') return { ok: false, reason: 'no_hit_test' };
  const top = page.hitAt(x, y);
  if (!top) return { ok: false, reason: 'no_hit' };
  if (!page.contains(element, top)) return { ok: false, reason: 'covered' };
  return { ok: true, label, facts, fp, pageUrl: location.href };
};
