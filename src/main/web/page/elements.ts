import type { Hands } from '../../../runtime/page/contract.ts';
import type { Drawn } from '../../../runtime/page/hands/drawn.ts';
import type { PreludeConfig } from './contract.ts';

export type Elements = ReturnType<typeof elements>;
type Reader = (element: Element | null) => string;

/**
 * What a control is, whether it takes typing or holds a secret, and what it is called. A name is what the page wrote,
 * never what a person typed; the test for secrets reads everything, and only its yes or no leaves the page. The page
 * cannot run during one script, so what is remembered here is never stale.
 */
export const elements = (config: PreludeConfig, flatten: (text: string) => string, page: Drawn) => {
  const { get, isElement, shadowOf, hostAround, parentOf, closest, contains, focused, isDeep, all } = page;
  const { prototype: anyElement } = Element;
  const attr = (element: Element, name: string) => anyElement.getAttribute.call(element, name);
  const boxOf = (element: Element) => anyElement.getBoundingClientRect.call(element);
  const matches = (element: Element, selector: string) => anyElement.matches.call(element, selector);
  /** All that is in it, in the order of the page: elements, or texts. */
  const nodesIn = function* <T extends Node>(root: Node, kind: number): Generator<T> {
    if (!isDeep(root)) {
      const walker = Document.prototype.createTreeWalker.call(document, root, kind);
      for (let at = walker.nextNode(); at; at = walker.nextNode()) yield at as T;
      return;
    }
    for (const part of page.partsOf(root)) {
      if (kind === (isElement(part) ? NodeFilter.SHOW_ELEMENT : isText(part) && NodeFilter.SHOW_TEXT)) yield part as T;
      if (isElement(part)) yield* nodesIn<T>(part, kind);
    }
  };
  const elementsIn = (root: Node) => nodesIn<Element>(root, NodeFilter.SHOW_ELEMENT);
  const textsIn = (root: Node) => nodesIn<Text>(root, NodeFilter.SHOW_TEXT);
  /** What an attribute names by ids. */
  const referredBy = (element: Element, name: string): Element[] => {
    const ids = (attr(element, name) ?? '').split(/\s+/).filter(Boolean);
    const host = ids.length > 0 ? hostAround(element) : null;
    const shadow = host && shadowOf(host);
    return ids.flatMap(
      (id) => shadow?.getElementById(id) ?? Document.prototype.getElementById.call(document, id) ?? [],
    );
  };
  const tag = (element: Element) => get(element, 'localName').toLowerCase();
  const roleAttr = (element: Element) => (attr(element, 'role') ?? '').toLowerCase();
  /** Also of a frame's document, which has classes of its own. */
  const isText = (node: Node): node is Text => get(node, 'nodeType') === 3;
  const isFrame = (element: Element) => /^(i?frame|embed|object)$/.test(tag(element));
  /** null where the browser shows another site's document, or none that we could read. */
  const documentIn = (frame: Element): Document | null => get(frame as HTMLIFrameElement, 'contentDocument') ?? null;
  const windowIn = (frame: Element): Window | null => get(frame as HTMLIFrameElement, 'contentWindow') ?? null;
  const norm = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim();

  const remembered = <T>(answer: (element: Element) => T) => {
    const known = new Map<Element, T>();
    return (element: Element): T => {
      if (!known.has(element)) known.set(element, answer(element));
      return known.get(element)!;
    };
  };
  /** The nearest element that says something decides. A whole path is remembered, or deep pages would be quadratic. */
  const inherited = (says: (element: Element) => boolean | null) => {
    const known = new Map<Element, boolean>();
    return (element: Element): boolean => {
      const path: Element[] = [];
      let answer: boolean | null = null;
      for (let at: Element | null = element; at && answer === null; at = parentOf(at)) {
        answer = known.get(at) ?? says(at);
        path.push(at);
      }
      for (const passed of path) known.set(passed, answer ?? false);
      return answer ?? false;
    };
  };
  const computedOf = remembered((element) => getComputedStyle(element));

  const NATIVE_TEXT_TYPES = ['text', 'password', 'email', 'tel', 'url', 'search', 'number', 'date'];
  const KNOWN_TYPES = [...NATIVE_TEXT_TYPES, 'checkbox', 'radio', 'submit', 'button', 'file'];
  const inputType = (element: Element): string | null => {
    if (tag(element) !== 'input') return null;
    const type = get(element as HTMLInputElement, 'type'); // one that the browser does not know is a text field
    return KNOWN_TYPES.includes(type) ? type : 'other';
  };

  // Three sources tell whether typing becomes text here. They disagree in real pages, so each decides alone.
  const ceAttr = (element: Element): boolean | null => {
    const value = attr(element, 'contenteditable');
    return value === null ? null : value.toLowerCase() !== 'false';
  };
  const editableByAttr = inherited(ceAttr);
  const editableInline = inherited((element) => {
    const value = /(?:^|[;\s])(?:-(?:webkit|moz|ms)-)?user-modify\s*:\s*([a-z-]+)/i.exec(attr(element, 'style') ?? '');
    return value && value[1]!.toLowerCase() !== 'read-only';
  });
  const styleEditable = (element: Element) => {
    const value = computedOf(element).getPropertyValue('-webkit-user-modify');
    return value ? value !== 'read-only' : editableInline(element);
  };
  const mayHoldTypedText = remembered(
    (element) =>
      editableByAttr(element) || styleEditable(element) || get(element as HTMLElement, 'isContentEditable') === true,
  );
  const isDesigned = (one: Document) => get(one, 'designMode').toLowerCase() === 'on';
  const isDesignMode = isDesigned(document);
  /** The whole document is one editor. */
  const isEditable = (one: Document) => {
    const body: Element | null = get(one, 'body');
    return isDesigned(one) || (body !== null && mayHoldTypedText(body));
  };
  const isFormControl = (element: Element) => /^(input|textarea|select|button|option|optgroup)$/.test(tag(element));
  const isEditingHost = (element: Element) => !isFormControl(element) && mayHoldTypedText(element);
  /** It is set as a whole, by a calendar, a clock or a handle of the browser's own. */
  const isPicker = (element: Element) =>
    tag(element) === 'input' &&
    /^(date|datetime-local|time|month|week|range|color)$/.test(get(element as HTMLInputElement, 'type'));
  const nativeTextEntry = (element: Element) =>
    tag(element) === 'textarea' || NATIVE_TEXT_TYPES.includes(inputType(element) ?? '') || isPicker(element);
  /** None in the world of the recorder. */
  const { evuHands } = globalThis as { evuHands?: Hands };
  /**
   * What is typed into, and who knows whose text that is, where a frame is nothing but a text editor. In one that may run no
   * scripts, ours hear nothing.
   */
  const editorIn = (frame: Element): { body: HTMLElement; hands: Hands } | undefined => {
    const inner = isFrame(frame) && !matches(frame, '[sandbox]:not([sandbox~=allow-scripts i])') && documentIn(frame);
    const body = inner && get(inner, 'body');
    if (!body || !mayHoldTypedText(body)) return undefined;
    const hands: Hands | undefined = Reflect.get(windowIn(frame)!, 'evuHands');
    return hands || !evuHands ? { body, hands: hands! } : undefined;
  };
  const isTextEntry = (element: Element) =>
    nativeTextEntry(element) || isEditingHost(element) || editorIn(element) !== undefined;
  const isTypeable = (element: Element) => /^(textarea|select)$/.test(tag(element)) || mayHoldTypedText(element);

  /** An option or a day that only says whether it is chosen, or what it is called: many a list draws them so. */
  const BARE_OPTIONS = ':is(div,li,span)[aria-selected]:not([role])';
  const PLAIN_OPTIONS = `${BARE_OPTIONS},span[aria-label][tabindex="-1"]:not([role])`;
  const ROLES =
    'button link checkbox switch radio textbox searchbox combobox menuitem menuitemcheckbox menuitemradio tab option';
  /** Beside what an editor takes its keys by, many a page keeps a locked box that nobody sees. */
  const TEXT_AREA = 'textarea:not([readonly][aria-hidden=true])';
  const INTERACTIVE = [
    `a[href],button,input,select,${TEXT_AREA},summary,[contenteditable]:not([contenteditable="false"])`,
    ...ROLES.split(' ').map((role) => `[role="${role}"]`),
    PLAIN_OPTIONS,
  ].join();
  /** Within a row that can be clicked, these do something of their own. */
  const OWN = `${INTERACTIVE},label,a,[onclick]`;
  /** Many a page draws a list so, which is called what is chosen in it, too. */
  const LIST_BUTTON = 'button[aria-haspopup=listbox i]';
  const roleOf = (element: Element) => {
    const [name, role, type] = [tag(element), roleAttr(element), inputType(element)];
    if (nativeTextEntry(element)) return 'textbox'; // no role renames a password field
    if (name === 'select' || role === 'combobox' || matches(element, LIST_BUTTON)) return 'select';
    if (type === 'checkbox' || ['checkbox', 'switch', 'menuitemcheckbox'].includes(role)) return 'checkbox';
    if (type === 'radio' || ['radio', 'menuitemradio'].includes(role)) return 'radio';
    if ((name === 'a' && matches(element, INTERACTIVE)) || role === 'link') return 'link';
    if (name === 'button' || name === 'summary' || type === 'submit' || type === 'button') return 'button';
    if (['button', 'menuitem', 'tab', 'option'].includes(role) || matches(element, PLAIN_OPTIONS)) return 'button';
    return isTextEntry(element) || role === 'textbox' || role === 'searchbox' ? 'textbox' : 'other';
  };

  const canBeAuthored = (element: Element) => !isDesignMode && !isTypeable(element);
  const SPACE = new Text(' ');
  /** `instead` gives the words that stand for an element and all that is in it, or null to read on. */
  const reader = (instead: (element: Element, root: Element) => string | null, partsBlocks = false): Reader => {
    const read = remembered((root) => {
      let text = '';
      const stack: Node[] = [root];
      for (let node; (node = stack.pop());) {
        if (node instanceof Text) text += node.data;
        if (!(node instanceof Element)) continue;
        const words = /^(script|style|noscript|template)$/.test(tag(node)) ? '' : instead(node, root);
        text += words ?? '';
        if (words !== null) continue;
        if (partsBlocks && !/^(inline|contents)$/.test(computedOf(node).display)) {
          text += ' ';
          stack.push(SPACE);
        }
        if (isDeep(node)) stack.push(...page.partsOf(node).toReversed());
        else for (let child = get(node, 'lastChild'); child; child = get(child, 'previousSibling')) stack.push(child);
      }
      return text;
    });
    return (element) => (element ? read(element) : '');
  };
  const anyText = reader(() => null);
  const textIn = (element: Element): string =>
    isDeep(element) ? anyText(element) : (get(element, 'textContent') ?? '');
  /** Also what shows only under the pointer, such as the title of an icon. */
  const unheardText = reader((element) => {
    if (!canBeAuthored(element)) return '';
    return get(element, 'firstChild') ? null : attr(element, 'title');
  });
  const isUnheard = (element: Element, root: Element) => {
    const { display, visibility } = computedOf(element);
    const isHidden = display === 'none' || (visibility !== 'visible' && computedOf(root).visibility === 'visible');
    return isHidden || attr(element, 'aria-hidden') === 'true';
  };
  /** With `drawnOnly`, a name that a page gives the whole does not stand for what it shows. */
  const authoredReader = (isLeftOut: (element: Element, root: Element) => boolean, drawnOnly = false) =>
    reader((element, root) => {
      if (!canBeAuthored(element) || (element !== root && isUnheard(element, root)) || isLeftOut(element, root))
        return '';
      if (drawnOnly && element === root) return null;
      const words = attr(element, 'aria-label')?.trim() || (tag(element) === 'img' && attr(element, 'alt'));
      return words ? ` ${words} ` : tag(element) === 'br' ? ' ' : null;
    }, true);
  /** As a browser reads it to the blind. */
  const authoredText = authoredReader(() => false);
  /** Of a row that can be clicked, without the buttons in it. */
  const textBesideControls = authoredReader((element, root) => element !== root && matches(element, OWN));

  const referredText = (element: Element, read: Reader): string =>
    referredBy(element, 'aria-labelledby').map(read).join(' ').trim();
  let labels: Element[] | undefined;
  const allLabels = () => (labels ??= all(document, 'label'));
  /** The browser does not tell those of a web component. */
  const labelsOf = (element: Element): Element[] => {
    const isIts = (label: Element) => {
      const id = attr(label, 'for');
      return id === null
        ? contains(label, element)
        : id === attr(element, 'id') && hostAround(label) === hostAround(element);
    };
    return shadowOf(element) ? allLabels().filter(isIts) : [...(get(element as HTMLInputElement, 'labels') ?? [])];
  };
  const labelText = (element: Element, read: Reader): string =>
    referredText(element, read) || labelsOf(element).map(read).join(' ').trim();
  const controlsIn = remembered((host) => all(host, INTERACTIVE));
  const UNSEEN = '[type=hidden i],[aria-hidden=true]';
  /** The web components that are made of nothing but this control and `others`: what they are called is its name. */
  const componentsOf = (control: Element, others = UNSEEN): Element[] => {
    const isOnly = (host: Element) =>
      controlsIn(host).every((one) => matches(one, others) || contains(one, control) || contains(control, one));
    const hosts: Element[] = [];
    for (let at = hostAround(control); at && isOnly(at); at = hostAround(at)) hosts.push(at);
    return hosts;
  };
  const whenShort = (text: string) => (text.length <= 60 ? text : '');
  /** The bare words before a box. Never a link: "Forgot your password?" often stands beside the wrong field. */
  const neighbourText = (element: Element, read: Reader): string => {
    const before = get(element, 'previousElementSibling');
    if (!before || !/^(label|span|div|p|strong|b|em|small|legend|td|th|li|h[1-6])$/.test(tag(before))) return '';
    const controls = 'a,button,input,select,textarea,[contenteditable]:not([contenteditable="false"])';
    return attr(before, 'role') || before.querySelector(controls) ? '' : whenShort(norm(read(before)));
  };
  const ownWords = remembered((parent) => {
    const texts = [...get(parent, 'childNodes')].filter((node) => node instanceof Text);
    return whenShort(norm(texts.map(({ data }) => data).join(' ')));
  });
  const ownerText = (element: Element, prune: boolean): string => {
    const parent = parentOf(element);
    return parent && (!prune || canBeAuthored(parent)) ? ownWords(parent) : '';
  };

  const fingerprint = (text: string): string => {
    let hash = 2166136261;
    for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619);
    return (hash >>> 0).toString(36);
  };
  const passing = new RegExp(config.passing, 'gu');
  const withoutPassing = (text: string) => text.replace(passing, '');
  const prices = new RegExp(config.prices, 'gu');
  const withoutPrices = (text: string) => norm(text.replace(prices, ''));
  const paying = new RegExp(config.paying, 'iu');
  const isPaying = (text: string) => paying.test(text);
  const unpriced = new Map<string, string>();
  /** A change behind the cut still changes the name, and with it the page's token, unless it comes by itself. */
  const clampName = (text: string): string => {
    if (text.length <= config.nameMax) return text;
    const mark = `…#${fingerprint(withoutPassing(text))}`;
    const name = text.slice(0, config.nameMax - mark.length).toWellFormed() + mark;
    unpriced.set(name, fingerprint(withoutPrices(withoutPassing(text))));
    return name;
  };
  /** Of a name that was cut, a digest of the whole without its prices. */
  const unpricedOf = (name: string) => unpriced.get(name);
  /** Whether it may hold what somebody has typed, whatever it is now. */
  const hasTakenTyping = (element: Element) => evuHands?.hasTakenTyping(element) ?? false;
  /** What stands on a button that is an input. Of a field that the page has made one, it is what was typed. */
  const faceOf = (element: Element): string => {
    const type = tag(element) === 'input' && !hasTakenTyping(element) ? get(element as HTMLInputElement, 'type') : '';
    if (type === 'image') return attr(element, 'alt') ?? '';
    if (!['submit', 'reset', 'button'].includes(type)) return '';
    return attr(element, 'value') ?? { submit: 'Submit', reset: 'Reset' }[type] ?? '';
  };
  const givenName = (element: Element): string =>
    norm(referredText(element, authoredText)) ||
    norm(attr(element, 'aria-label')) ||
    norm(labelText(element, authoredText));
  /**
   * First what the browser itself would call it, then words that help to tell it apart. The browser is not asked: for 600
   * controls of a large page that took 3.6 s, and a name of its making can hold what was typed.
   */
  const nameOf = (element: Element): string =>
    clampName(
      givenName(element) ||
        norm(faceOf(element)) ||
        norm((matches(element, INTERACTIVE) ? authoredText : textBesideControls)(element)) ||
        (componentsOf(element)
          .map((host) => givenName(host) || norm(attr(host, 'label')))
          .find(Boolean) ??
          '') ||
        norm(attr(element, 'title')) ||
        norm(attr(element, 'placeholder')) ||
        norm(unheardText(element)) ||
        neighbourText(element, authoredText),
    );
  /** By its title, or the site that it shows. Empty where neither tells it from others. */
  const frameName = (frame: Element): string =>
    clampName(
      norm(attr(frame, 'title')) ||
        norm(attr(frame, 'aria-label')) ||
        (URL.parse(attr(frame, 'src') ?? '', document.baseURI)?.host ?? ''),
    );
  let labelled: Set<Element | null> | undefined;
  /** The name of a link or button that has nothing but its words, as most do: found much faster. Else undefined. */
  const plainNameOf = (element: Element): string | undefined => {
    const [words, parent] = [get(element, 'firstChild'), parentOf(element)];
    if (!(words instanceof Text) || get(words, 'nextSibling') || !/^(a|button)$/.test(tag(element))) return undefined;
    const maySayMore = ['aria-label', 'aria-labelledby', 'contenteditable', 'style'];
    if (!parent || !canBeAuthored(parent) || maySayMore.some((name) => attr(element, name) !== null)) return undefined;
    labelled ??= new Set(allLabels().map((label) => get(label as HTMLLabelElement, 'control')));
    return labelled.has(element) ? undefined : clampName(norm(words.data)) || undefined;
  };

  const CRED_WORD = new RegExp(config.credentialWord, 'i');
  const CRED_AUTO = new RegExp(config.credentialAutocomplete, 'i');
  const identityOf = (element: Element): (string | null)[] => [
    ...['aria-label', 'label', 'placeholder', 'title', 'name', 'id'].map((name) => attr(element, name)),
    labelText(element, anyText),
    neighbourText(element, anyText),
    ownerText(element, false),
    ...referredBy(element, 'aria-describedby').map(anyText),
    // Beside many a secret stands a button that shows or clears it. Beside a field with a name of its own, one may do anything.
    ...(isTextEntry(element)
      ? componentsOf(element, givenName(element) ? UNSEEN : `${UNSEEN},button`).flatMap(identityOf)
      : []),
  ];
  const maskedOf = (element: Element) =>
    !['', 'none'].includes(computedOf(element).getPropertyValue('-webkit-text-security')) ||
    /text-security\s*:\s*(?!none)\S/i.test(attr(element, 'style') ?? '');
  /** Many a list asks for a "new-password", as the browser then suggests nothing over it. */
  const QUIET_LIST =
    '[autocomplete=new-password i]:is([role=combobox i],[aria-autocomplete=list i],[type=select-one i],[type=select-multiple i])';
  const credentialSignals = remembered(
    (element) =>
      inputType(element) === 'password' ||
      (CRED_AUTO.test(attr(element, 'autocomplete') ?? '') && !matches(element, QUIET_LIST)) ||
      maskedOf(element) ||
      identityOf(element).some((text) => text && CRED_WORD.test(flatten(text))),
  );
  const credentialOf = (element: Element) => isTextEntry(element) && credentialSignals(element);

  const disabledOf = (element: Element) =>
    get(element as HTMLInputElement, 'disabled') === true || attr(element, 'aria-disabled') === 'true';
  const isOption = (element: Element) => matches(element, `[role=option i],${BARE_OPTIONS}`);
  const checkedOf = (element: Element): boolean | null => {
    if (element instanceof HTMLInputElement && ['checkbox', 'radio'].includes(element.type)) return element.checked;
    const role = roleAttr(element);
    const isSelectable = role === 'tab' || isOption(element);
    if (!isSelectable && !/^(checkbox|switch|radio|menuitemcheckbox|menuitemradio)$/.test(role)) return null;
    const value = attr(element, isSelectable ? 'aria-selected' : 'aria-checked')?.toLowerCase();
    return value === 'true' || value === 'false' ? value === 'true' : null;
  };

  /** What can be chosen in a list. An option without words takes back what was chosen. */
  const optionsOf = (list: HTMLSelectElement): HTMLOptionElement[] =>
    [...list.options].filter((option) => !matches(option, ':disabled'));

  /** The one of these words. */
  const optionMeant = (list: HTMLSelectElement, words: string): HTMLOptionElement | null => {
    const plain = (text: string) => norm(text).toLowerCase();
    const options = optionsOf(list);
    const named = options.filter(({ label }) => plain(label) === plain(words));
    // Each site writes a day in its own way. This one is the same for all.
    const isDay = named.length === 0 && /^\d{4}-\d\d-\d\d$/.test(words);
    const [found, ...others] = isDay ? options.filter(({ value }) => value === words) : named;
    return found && others.length === 0 ? found : null;
  };

  /** As it is written in the list, below the words of its group. */
  const optionWords = (option: HTMLOptionElement): string => {
    const group = closest(option, 'optgroup');
    return norm(`${(group && attr(group, 'label')) ?? ''} ${option.label}`);
  };

  const chosenIn = (list: Element): string[] =>
    [...get(list as HTMLSelectElement, 'selectedOptions')].map((option) => norm(get(option, 'label')));
  /** Of its options, a person sees the chosen one only. */
  const isClosedList = (element: Element) =>
    tag(element) === 'select' && !matches(element, '[multiple],[size]:not([size="1"])');

  const formOf = (element: Element) =>
    (get(element as HTMLInputElement, 'form') ?? closest(element, 'form')) as HTMLFormElement | null;
  /** Within a form, a web component that is a button sends it. One that only has a button, such as to clear a field, does not. */
  const formSentBy = (button: Element): HTMLFormElement | null => {
    const [form, host] = [formOf(button), hostAround(button)];
    if (!form || !host || !contains(form, host)) return form;
    const [component] = componentsOf(button);
    return component && attr(component, 'type') !== 'button' ? form : null;
  };
  const isSubmitter = (element: Element | null) =>
    ((element instanceof HTMLButtonElement && element.type !== 'button') ||
      (element instanceof HTMLInputElement && ['submit', 'image', 'reset'].includes(element.type))) &&
    (formSentBy(element) !== null || element.hasAttribute('form'));
  /** Whether a click on it may send or reset a form. */
  const submits = (element: Element) =>
    [closest(element, 'button,input'), ...all(element, 'button,input')].some(isSubmitter);

  return {
    get,
    attr,
    boxOf,
    matches,
    closest,
    contains,
    all,
    elementsIn,
    textsIn,
    isDeep,
    partsOf: page.partsOf,
    hitAt: page.hitAt,
    reader: page.reader,
    shadowOf,
    hostAround,
    referredBy,
    focused,
    parentOf,
    tag,
    isText,
    isElement,
    isFrame,
    frameName,
    windowIn,
    documentIn,
    norm,
    flatten,
    computedOf,
    inputType,
    ceAttr,
    hasTakenTyping,
    mayHoldTypedText,
    isEditable,
    isFormControl,
    isEditingHost,
    editorIn,
    isTextEntry,
    isPicker,
    INTERACTIVE,
    OWN,
    roleOf,
    canBeAuthored,
    authoredReader,
    authoredText,
    textBesideControls,
    textIn,
    labelsOf,
    labelText,
    componentsOf,
    neighbourText,
    ownerText,
    fingerprint,
    withoutPassing,
    withoutPrices,
    isPaying,
    nameOf,
    unpricedOf,
    plainNameOf,
    credentialSignals,
    credentialOf,
    disabledOf,
    isOption,
    checkedOf,
    optionsOf,
    optionMeant,
    optionWords,
    chosenIn,
    isClosedList,
    formOf,
    formSentBy,
    submits,
  };
};
