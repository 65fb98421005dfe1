import type { Fields } from './fields.ts';

/** What the person has typed into a field. */
interface Draft {
  /** What the field held before they typed. */
  before: string;
  /** Its form went to the browser, or to a script of the page that has these requests: as it is, at these times. */
  handed?: { at: number[]; text: string; requests: PerformanceObserver | undefined; isTaken?: boolean };
  submit?: Event;
  /** The form's data lacked it: it went only if a request has carried it. */
  isLeftOut?: boolean;
  /** What a request has carried of it. */
  carried?: string;
}

export type Drafts = ReturnType<typeof drafts>;

/** What the person has typed in this document, and whether it was sent. */
export const drafts = ({ get, contains, closest, hostAround, isControl, textOf, around }: Fields) => {
  const drafts = new Map<Element, Draft>();
  let before: { field: Element; text: string } | undefined;
  const attr = (element: Element, name: string) => Element.prototype.getAttribute.call(element, name);

  /**
   * A script can refuse a form, as "A date is missing", or hide it for the next step. One that takes it sends something, or
   * does away with the text.
   */
  const isSent = (field: Element, { handed, submit, isLeftOut, carried }: Draft) =>
    carried === textOf(field) ||
    (handed !== undefined &&
      !isLeftOut &&
      (submit?.defaultPrevented === false || handed.isTaken === true || textOf(field) !== handed.text));
  /** Most lists have a filter that is a plain text field, and only its name tells. */
  const SEARCH = /^\W*(search|find|filter|buscar?|pesquisar?|procurar|filtrar|q$)(?![a-z])/i;
  const QUERIES = 'form[action]:not([method],[action=""],[action^="#"],[action^="javascript:" i])';
  const isSearch = (field: Element): boolean =>
    closest(field, 'search,[role=search],[role=searchbox],form[method=get i]') !== null ||
    (field instanceof HTMLInputElement &&
      (field.type === 'search' ||
        closest(field, QUERIES) !== null ||
        ['placeholder', 'aria-label', 'name'].some((name) => SEARCH.test(attr(field, name) ?? '')) ||
        // In a form, "Search terms" may be part of what is saved.
        (!closest(field, 'form') && [...(field.labels ?? [])].some((label) => SEARCH.test(get(label, 'innerText'))))));
  const isUnsent = (field: Element, shown?: string): boolean => {
    const draft = drafts.get(field);
    const text = !draft || isSent(field, draft) || !get(field, 'isConnected') ? '' : (shown ?? textOf(field));
    const isPassword = isControl(field) && field.type === 'password';
    return text.trim() !== '' && text !== draft?.before && !isPassword && !isSearch(field);
  };

  /** No key or click has followed the last letter. A page that collects the fields then only looks what has changed. */
  let isTyping = false;

  /** What scripts ask for right after a form was handed to them counts as its sending, when the site has answered well. */
  const requestsOf = (page: typeof globalThis) =>
    new page.PerformanceObserver((list, requests) => {
      const isEarlier = page.performance.timeOrigin - performance.timeOrigin; // each document has a clock of its own
      for (const { initiatorType, startTime, responseStatus } of list.getEntries() as PerformanceResourceTiming[]) {
        const isAnswered = responseStatus > 0 && responseStatus < 400; // 0 when it has not reached the site
        if (!isAnswered || !/^(fetch|xmlhttprequest)$/.test(initiatorType)) continue;
        for (const { handed } of drafts.values()) {
          if (handed?.requests !== requests) continue;
          const delays = handed.at.map((at) => startTime + isEarlier - at);
          if (delays.some((delay) => delay > -1 && delay < 1000)) handed.isTaken = true;
        }
      }
    });
  const ownRequests = requestsOf(globalThis);
  const requestsAround = window.frameElement ? requestsOf(window.parent as typeof window) : undefined;
  const handOver = (field: Element, draft: Draft, event: Event, requests?: PerformanceObserver) => {
    requests?.observe({ type: 'resource' });
    const [at, now, { handed }] = [performance.now(), textOf(field), draft];
    // Many a page collects its fields again once they are saved, to know later what has changed.
    if (event.type === 'formdata' && handed?.text === now)
      Object.assign(handed, { at: [...handed.at.slice(-20), at], requests: requests ?? handed.requests });
    else draft.handed = { at: [at], text: now, requests };
    if (event.type === 'submit') draft.submit = event;
  };

  const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  /** What stands in a form, in JSON, in markup, or in one within the other: also as it is, as a text can hold "<" itself. */
  const plain = (body: string) => {
    const text = body
      .replace(/(%[0-9a-f]{2})+/gi, (signs) => {
        try {
          return decodeURIComponent(signs);
        } catch {
          return signs;
        }
      })
      .replace(/\\u([0-9a-f]{4})/gi, (_, code) => String.fromCharCode(parseInt(code, 16)));
    return `${text} ${text.replace(/\\[nrtbf]|<[^<>]*>|&#?\w+;/g, ' ')}`;
  };
  /** Tells of texts whether they are in it. */
  const searchIn = (body: string) => {
    const text = plain(body);
    const words = new Set<string>(wordsOf(text));
    return (own: string): boolean => {
      const written = wordsOf(own);
      return written.length > 0 ? written.every((word) => words.has(word)) : text.includes(own.trim());
    };
  };

  /** What was handed over since then leads on from here, often before anybody can tell that it was sent. */
  const isLost = (field: Element, since: number) => {
    const { handed, submit, isLeftOut } = drafts.get(field)!;
    const isOnItsWay = handed !== undefined && handed.at.at(-1)! > since;
    return !(isOnItsWay && (!isLeftOut || submit?.defaultPrevented)) && isUnsent(field);
  };
  /** What the person writes there, the browser itself brings back with the page, if it may. */
  const loaded = new WeakSet<Element>();
  const comesBack = (field: Element) => loaded.has(field) && !closest(field, '[autocomplete=off i]');

  return {
    /** Most pages save by a script, and go on showing the text. An editor sends it with its formatting, in any order. */
    noteSent: (body: string, mayBeCopy: boolean) => {
      if (isTyping && mayBeCopy) return;
      const isIn = searchIn(body);
      for (const [field, draft] of drafts) if (isIn(textOf(field))) draft.carried = textOf(field);
    },
    /** The person is about to write there. */
    begin: (field: Element) => {
      if (!drafts.has(field)) before = { field, text: textOf(field) };
    },
    /** Somebody has written there. */
    note: (field: Element, isPersons: boolean) => {
      isTyping = true;
      if (!isPersons) return;
      const known = drafts.get(field);
      if (known) return void drafts.set(field, { before: known.carried ?? known.before });
      for (const old of drafts.keys()) if (!get(old, 'isConnected')) drafts.delete(old);
      drafts.set(field, { before: before?.field === field ? before.text : '' });
    },
    /** What stood there is gone. */
    drop: (field: Element) => {
      for (const own of around(drafts, field)) drafts.delete(own);
    },
    standsIn: (field: Element) => around(drafts, field).some((own) => textOf(own).trim() !== ''),
    isSearch,
    isUnsent,
    isUnsentAround: (field: Element, shown?: string) => around(drafts, field).some((own) => isUnsent(own, shown)),
    isAnyUnsent: () => [...drafts.keys()].some((field) => isUnsent(field)),
    mayBeLost: (since: number) => [...drafts.keys()].some((field) => isLost(field, since)),
    /** Nobody misses a line, such as a name or a filter: it is soon written again. */
    losesText: (since: number) =>
      [...drafts.keys()].some(
        (field) => !(field instanceof HTMLInputElement) && !comesBack(field) && isLost(field, since),
      ),
    onLoaded: () =>
      // The page's own scripts add some at the same time.
      setTimeout(() => {
        for (const field of Document.prototype.getElementsByTagName.call(document, 'textarea')) loaded.add(field);
      }),

    onPress: (event: Event) => {
      if (event.isTrusted) isTyping = false;
    },
    /** A form goes with all that is in it, also where a script of the page collects its fields to send them. */
    onSent: (event: Event) => {
      const { target: form, isTrusted, type } = event;
      if (!isTrusted || (type === 'formdata' && isTyping)) return;
      for (const [field, draft] of drafts)
        if (form === ((isControl(field) && field.form) || closest(field, 'form')))
          handOver(field, draft, event, ownRequests);
    },
    /**
     * What stands in a web component goes with the form around it only if that component, or the page, has added it. Many a
     * list adds "17" for "Miller Ltd".
     */
    onCollected: ({ target: form, isTrusted, formData }: FormDataEvent) => {
      if (!isTrusted || isTyping) return;
      const isIn = searchIn([...formData.values()].filter((value) => typeof value === 'string').join(' '));
      const hasAdded = (part: Element | null): boolean =>
        part !== null && (Boolean(formData.get(attr(part, 'name') ?? '')) || hasAdded(hostAround(part)));
      for (const [field, draft] of drafts) {
        const isAround = closest(field, 'form') === form && hostAround(field) !== hostAround(form as Element);
        if (isAround) draft.isLeftOut = !isIn(textOf(field)) && !hasAdded(field);
      }
    },
    letGo: () => requestsAround?.disconnect(),
    /** Many an editor is a frame within the form. */
    onSentAround: (event: Event) => {
      if (!event.isTrusted || !contains(event.target as Node, window.frameElement!)) return;
      const onlyLooks = event.type === 'formdata' && isTyping && document.hasFocus();
      for (const [field, draft] of drafts) handOver(field, draft, event, onlyLooks ? undefined : requestsAround);
    },
  };
};
