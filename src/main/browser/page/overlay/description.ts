import type { OverlayConfig } from '../contract.ts';

/** What the main process is told of an element: without secrets. */
export const description = ({ styleKeys, credentialField }: OverlayConfig) => {
  const REDACTED = '[REDACTED]';
  const credentials = new RegExp(credentialField.source, credentialField.flags);

  const rootOf = (element: Element) => element.getRootNode() as Document | ShadowRoot;
  const matchesOne = (root: Document | ShadowRoot, selector: string) => {
    try {
      return root.querySelectorAll(selector).length === 1;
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
    return candidates.find((selector) => matchesOne(rootOf(element), selector));
  };
  const stepTo = (element: Element): string => {
    const stable = (name: string) => /^[a-z][\w-]{1,40}$/i.test(name) && !/\d{3}/.test(name);
    const className = Array.from(element.classList).find(stable);
    const step = element.localName + (className ? `.${CSS.escape(className)}` : '');
    const alike = Array.from(element.parentNode?.children ?? []).filter(
      (child) => child.localName === element.localName,
    );
    const rivals = className ? alike.filter((child) => child.classList.contains(className)) : alike;
    return rivals.length > 1 ? `${step}:nth-of-type(${alike.indexOf(element) + 1})` : step;
  };
  /** What lies in a shadow root comes after its host and ">>>". */
  const cssSelector = (element: Element): string => {
    const root = rootOf(element);
    const steps: string[] = [];
    for (let at: Element | null = element; at && steps.length < 12; at = at.parentElement) {
      const anchor = anchorOf(at);
      steps.unshift(anchor ?? (at === document.documentElement ? 'html' : stepTo(at)));
      if (anchor || matchesOne(root, steps.join(' > '))) break;
    }
    const selector = steps.join(' > ');
    return root instanceof ShadowRoot ? `${cssSelector(root.host)} >>> ${selector}` : selector;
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

  return (element: Element) => {
    const computed = getComputedStyle(element);
    return {
      selector: cssSelector(element),
      tag: element.localName,
      text: redactedText(element).slice(0, 1000).toWellFormed(),
      html: redactedHtml(element).slice(0, 50_000).toWellFormed(),
      styles: Object.fromEntries(styleKeys.map((key) => [key, computed.getPropertyValue(key).slice(0, 200)])),
    };
  };
};

export type Describe = ReturnType<typeof description>;
