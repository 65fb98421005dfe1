import type { Prelude } from '../../web/page/pictures.ts';
import type { RawTeachContext, RawTeachTarget, TeachAct } from '../recorder/events.ts';

/** An element in the page's own words, by the very names that a replay will read. `mask` hides what was typed. */
export const describe = (page: Prelude, mask: (text: string) => string, exactKey: (name: string) => string) => {
  const { attr, get, tag, norm } = page;
  const [SCOPE_SEGMENTS, SCOPE_SEGMENT, SCOPE_CHARS, SCOPE_HOSTS, TEXT_MAX] = [40, 300, 3000, 8, 120];
  const NOT_SENDING_ROLES =
    /^(checkbox|switch|radio|menuitemcheckbox|menuitemradio|tab|option|combobox|listbox|textbox|searchbox|slider|spinbutton)$/;
  const LINK_ACTION_ATTRS = `onclick data-method data-turbo-method data-confirm data-turbo-confirm data-remote hx-post
    hx-put hx-patch hx-delete formaction`.split(/\s+/);
  const SUBMITS = 'button:not([type]),button[type=submit],input[type=submit],input[type=image]';
  const clip = (text: string | null | undefined) => norm(text).slice(0, TEXT_MAX);
  const roleAttr = (element: Element) => (attr(element, 'role') ?? '').toLowerCase();

  const placeOf = (element: Element, role: string, name: string) => {
    const masked = mask(name);
    const key = exactKey(masked);
    // Masking is slow, and only a name with a mark can equal another one that was masked.
    const keyOf = (other: string) => exactKey(masked === name ? other : mask(other));
    const place = { ordinal: 0, exactOrdinal: 0, exactTwins: 1 };
    let isPassed = false;
    for (const other of page.candidateElements()) {
      isPassed ||= other === element;
      if (other === element || page.roleOf(other) !== role) continue;
      const otherName = clip(page.nameOf(other));
      if ((otherName !== name && keyOf(otherName) !== key) || !page.visible(other)) continue;
      place.exactTwins++;
      if (isPassed) continue;
      place.exactOrdinal++;
      if (otherName === name) place.ordinal++;
    }
    return isPassed ? place : { ...place, exactOrdinal: null, exactTwins: null };
  };

  const target = (element: Element): RawTeachTarget => {
    const [role, name] = [page.roleOf(element), clip(page.nameOf(element))];
    const maxLength = get(element as HTMLInputElement, 'maxLength');
    return {
      role: role as RawTeachTarget['role'],
      name: mask(name),
      inputType: page.inputType(element) as RawTeachTarget['inputType'],
      label: mask(clip(page.labelText(element, page.authoredText))),
      nearby: mask(clip(page.neighbourText(element, page.authoredText) || page.ownerText(element, true))),
      ...placeOf(element, role, name),
      credential: page.credentialOf(element),
      maxLength: maxLength >= 0 ? Math.min(maxLength, 1_000_000) : null,
      inDialog: page.dialogOf(element) !== null,
      checked: null,
    };
  };

  const rootOf = (element: Element) => Node.prototype.getRootNode.call(element) as Document | ShadowRoot;
  const OTHER_CHOICES =
    'a,button,input,select,textarea,label,summary,[role=button],[role=link],[role=tab],[contenteditable],script,style';
  /** What it says, without its controls and their labels: "Cancel" stands beside every "Save". */
  function* saidIn(root: Element) {
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    for (let text = walker.nextNode(); text; text = walker.nextNode()) {
      const parent = page.parentOf(text);
      if (parent?.checkVisibility() && !page.closest(parent, OTHER_CHOICES)) yield get(text, 'textContent');
    }
  }
  function* textsOf(dialog: Element) {
    for (const name of ['aria-label', 'title', 'label', 'heading']) yield attr(dialog, name);
    for (const id of [...page.idsOf(dialog, 'aria-labelledby'), ...page.idsOf(dialog, 'aria-describedby')]) {
      const tree = rootOf(dialog);
      yield ((tree instanceof ShadowRoot && tree.getElementById(id)) || page.byId(id))?.textContent;
    }
    yield* saidIn(dialog);
  }
  /** Many a site asks on a page of its own: a form that only has buttons, below its question. */
  const questionOf = (form: Element | null): Iterable<string | null> => {
    const around = form && page.parentOf(form);
    if (!around || page.all(form, 'input,select,textarea').some((field) => page.isTextEntry(field))) return [];
    return saidIn(around).filter((text) => text?.includes('?'));
  };
  /** The words of the question that a press answers. */
  const scopeOf = (dialog: Element | null, form: Element | null): string[] => {
    const roots = new Set([dialog].filter((root) => root !== null));
    for (let at = dialog, hosts = 0; at && hosts < SCOPE_HOSTS; hosts++) {
      const tree = rootOf(at);
      at = tree instanceof ShadowRoot ? tree.host : null;
      if (at) roots.add(at);
    }
    const lines = new Set<string>();
    let length = 0;
    for (const text of dialog ? roots.values().flatMap(textsOf) : questionOf(form)) {
      const line = norm(text).slice(0, SCOPE_SEGMENT);
      if (!line || lines.has(line)) continue;
      length += line.length;
      if (length > SCOPE_CHARS || lines.size === SCOPE_SEGMENTS) break;
      lines.add(line);
    }
    return [...lines].map((line) => mask(line).slice(0, SCOPE_SEGMENT)); // a mark may be longer than what it hides
  };

  const context = (element: Element, implicitSubmit = false): RawTeachContext => {
    const [dialog, form] = [page.dialogOf(element), page.formOf(element)];
    const button = implicitSubmit && form && [...get(form, 'elements')].find((one) => page.matches(one, SUBMITS));
    return {
      submit: button ? mask(clip(page.nameOf(button) || attr(button, 'value') || button.textContent)) : '',
      dialog: mask(clip(dialog && attr(dialog, 'aria-label'))),
      scope: scopeOf(dialog, form),
    };
  };

  /** By what the element is, never by its words. */
  const act = (element: Element): TeachAct => {
    const role = roleAttr(element);
    if (NOT_SENDING_ROLES.test(role)) return 'none';
    if (role === 'button' || role === 'menuitem') return 'send';
    if (element instanceof HTMLInputElement)
      return /^(submit|button|image|reset)$/.test(element.type) ? 'send' : 'none';
    if (/^(select|textarea|summary)$/.test(tag(element))) return 'none';
    const hasAddress = tag(element) === 'a' && !/^(#?$|javascript:)/i.test(norm(attr(element, 'href')));
    // Also within a form: many a list of records is one. If a page's script sends it, the request tells.
    return hasAddress && !LINK_ACTION_ATTRS.some((name) => attr(element, name) !== null) ? 'link' : 'send';
  };

  /** The state in which the click leaves a toggle. A native one has flipped already; others flip after us. */
  const chosen = (element: Element): boolean | null => {
    const [state, role] = [page.checkedOf(element), roleAttr(element)];
    if (state === null || tag(element) === 'input') return state;
    const isOneOfMany = role === 'option' && page.closest(element, '[aria-multiselectable="true"]');
    return isOneOfMany || /^(checkbox|switch|menuitemcheckbox)$/.test(role) ? !state : true;
  };

  return { target, context, act, chosen };
};
