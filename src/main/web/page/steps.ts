import type { Hands } from '../../../runtime/page/contract.ts';
import type { FocusedField, StepAnswer, StepRefusal, Steps } from './contract.ts';
import type { Prelude } from './pictures.ts';

/** The page has run since the scan, so each step finds its element again and repeats the checks that matter to it. */
export const steps = (page: Prelude): Steps => {
  const { get, all, focused } = page;
  const hands: Hands = Reflect.get(globalThis, 'evuHands');
  const refuse = (reason: StepRefusal) => ({ ok: false as const, reason });
  const MEDIA_WORDS =
    /^(medias?|midias?|photos?|fotos?|images?|imagem|imagens|pictures?|videos?|upload|carregar|attach|attachment|anexar|anexo|files?|arquivos?)$/;

  const on = <T>(index: number, missing: StepRefusal, step: (element: HTMLElement) => StepAnswer<T>): StepAnswer<T> => {
    const list: unknown = Reflect.get(globalThis, '__evuWebElements');
    if (!Array.isArray(list)) return refuse('no-list');
    const element: HTMLElement | undefined = list[index];
    if (!element) return refuse(missing);
    return get(element, 'isConnected') ? step(element) : refuse('detached');
  };

  const pickerRule = (element: Element): string | null => {
    const FILE = 'input[type=file i]';
    const isFile = (other: Element | null | undefined) => other instanceof HTMLInputElement && other.type === 'file';
    if (isFile(element)) return 'file-input';
    if (isFile((page.closest(element, 'label') as HTMLLabelElement | null)?.control)) return 'label';
    if (all(element, FILE).length > 0) return 'contains';
    const controlled = page.referredBy(element, 'aria-controls');
    if (controlled.some((other) => isFile(other) || all(other, FILE).length > 0)) return 'controls';
    const name = page.nameOf(element).normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
    const isNamed = name.split(/[^a-z0-9]+/).some((word) => MEDIA_WORDS.test(word));
    return isNamed && all(document, FILE).length > 0 ? 'named' : null;
  };

  const [MAX_ROW, NEAR] = [400, 30];
  const ROWS = 'tr,li,[role=row],[role=listitem]';
  const wordsIn = (element: Element | null) => page.norm(page.withoutPassing(page.authoredText(element)));
  /** What a click there is about. Many a list shows another record in the same elements, once it is scrolled or sorted. */
  const aboutOf = (element: Element) => {
    const own = wordsIn(element);
    const row = page.closest(element, ROWS);
    const words = wordsIn(row);
    if (!row || !words || words.length > MAX_ROW) return { own, row: own, beside: [] };
    let item = row;
    // Many a list is made of web components with a row in each.
    for (let host = page.hostAround(row); host && all(host, ROWS).length === 1; host = page.hostAround(host))
      item = host;
    const rows = [...((get(item, 'parentNode') as ParentNode | null)?.children ?? [])];
    const at = rows.indexOf(item);
    const beside = [...rows.slice(Math.max(0, at - NEAR), at), ...rows.slice(at + 1, at + 1 + NEAR)];
    return { own, row: words, beside: beside.map(wordsIn) };
  };
  type About = ReturnType<typeof aboutOf>;
  const unnumbered = (text: string) => page.withoutPrices(text).replace(/\d+/g, '');
  /**
   * Prices tick, in a row that its words tell from those beside it. So do other numbers, while the words of these rows stay:
   * else it may be another invoice. What a button itself says stays as it was: "Pay 12.50" must not pay more, nor a link
   * that is named so.
   */
  const isSameRecord = (element: Element, was: About, is: About): boolean => {
    if (was.own === is.own && was.row === is.row) return true;
    if (was.own !== is.own && (page.roleOf(element) === 'button' || page.isPaying(is.own))) return false;
    const isTold = (kindOf: (text: string) => string) =>
      kindOf(was.row) === kindOf(is.row) &&
      [...was.beside, ...is.beside].every((other) => kindOf(other) !== kindOf(is.row));
    const besides = [was, is].map(({ beside }) => beside.map(unnumbered).join('\n'));
    return isTold(page.withoutPrices) || (is.beside.length > 0 && besides[0] === besides[1] && isTold(unnumbered));
  };

  /** With the words of the whole page, and without its numbers: many are live. */
  const cellNow = (element: Element) => ({
    element,
    markup: get(element, 'outerHTML'),
    content: get(element, 'innerHTML'),
    isInSelected: page.closest(element, `:is(${ROWS})[aria-selected=true]`) !== null,
    words: page.fingerprint(unnumbered(page.withoutPassing(page.textIn(document.body)))),
  });
  /** The cell of a table that was pressed last, as it was before. */
  const lastCell = (): ReturnType<typeof cellNow> | undefined => Reflect.get(globalThis, '__evuCell');
  /** Another press is to open it. Many a table has the focus itself, and only draws a frame around the cell. */
  const isChosen = (cell: Element): boolean => {
    const isOfSheet = !page.matches(cell, '[role=gridcell]');
    const grid = page.closest(cell, isOfSheet ? '[tabindex]' : '[role=grid],[role=treegrid],table');
    const hasFocus = focused() === cell || (grid !== null && page.contains(grid, focused()));
    return lastCell()?.element === cell && hasFocus && !page.showsHand(cell);
  };

  /** Behind what is there, not before it. What the page selects as the field gets the focus stays selected. */
  const cursorToEnd = (element: Element): boolean => {
    const field = element as HTMLInputElement;
    try {
      field.setSelectionRange(field.value.length, field.value.length);
      return true;
    } catch {
      return false; // an editor, or a field for numbers
    }
  };
  /** Something is selected in the field that has the focus, or only blanks follow: "24.__.____". */
  const isPlaced = ({ value, selectionEnd }: HTMLInputElement) =>
    String(getSelection()) !== '' || (selectionEnd !== null && /^[^\p{L}\p{N}]*_/u.test(value.slice(selectionEnd)));

  /**
   * The browser tells of a change when a field is left, if it has not yet and no script has written there since. So it is
   * left and entered again, of which the page hears nothing else.
   */
  const noteChange = (field: HTMLElement) => {
    const FOCUS = ['blur', 'focusout', 'focus', 'focusin'];
    const hide = (event: Event) => event.composedPath()[0] === field && event.stopImmediatePropagation();
    for (const type of FOCUS) addEventListener(type, hide, { capture: true });
    get(field, 'blur').call(field);
    const now = focused();
    if (!now || page.tag(now) === 'body') get(field, 'focus').call(field, { preventScroll: true });
    for (const type of FOCUS) removeEventListener(type, hide, { capture: true });
  };
  /** Many a page takes a text for whole only with one of the suggestions that it has put below, and else empties the field. */
  const isAsked = (field: Element): boolean => {
    const listed = new Set<Element>(Reflect.get(globalThis, '__evuWebElements'));
    return page
      .candidateElements()
      .some((one) => !listed.has(one) && page.visible(one) && !page.isOnLineOf(field, one));
  };

  const focusInFrame = (
    frame: Element,
    { body, hands: its }: NonNullable<ReturnType<Prelude['editorIn']>>,
    replace: boolean,
  ): StepAnswer<FocusedField> => {
    if (page.sceneryAmong([body]).has(body)) return refuse('not-text');
    if (page.credentialOf(frame)) return refuse('password');
    if (replace && its.isUnsent(body)) return refuse('persons-text');
    hands.take();
    its.take();
    get(body, 'focus').call(body);
    if (focused() !== frame) return refuse('not-focusable');
    hands.aimAt(frame);
    its.aimAt(body);
    const selection = page.documentIn(frame)!.getSelection();
    if (replace) selection?.selectAllChildren(body);
    else selection?.modify('move', 'forward', 'documentboundary');
    return { ok: true, multiline: true, isPicker: false, endsByKey: false };
  };

  return {
    prepare: (index) =>
      on<{ x: number; y: number; isChosen: boolean }>(index, 'no-element', (element) => {
        if (page.disabledOf(element)) return refuse('disabled');
        Object.assign(globalThis, { __evuAimedAt: aboutOf(element) });
        if (element instanceof HTMLSelectElement) return refuse('list'); // it would open for nobody, or take what lies there
        const handle = page.handleOf(element);
        if (!handle) return refuse('invisible');
        let isSeen = false;
        const isCell = page.isCell(element);
        // No further than it must: many a list closes or moves as the page scrolls, and what hides its overflow has no bar by
        // which the person could bring it back.
        for (const to of [
          null,
          { block: 'nearest' },
          { block: 'center' },
          { block: 'center', inline: 'center' },
        ] as const) {
          // At once: a page's smooth scrolling would still be on its way when the point is taken.
          if (to) Element.prototype.scrollIntoView.call(handle, { ...to, behavior: 'instant' });
          const seen = page.clipped(handle, innerWidth, innerHeight);
          if (seen.width < 1 || seen.height < 1) continue;
          isSeen = true;
          // A label can have a link in its middle, and a day its first appointment.
          for (const share of handle === element && !isCell ? [0.5] : [0.5, 0.05, 0.95]) {
            const x = Math.round(seen.x + seen.width * share);
            const y = Math.round(seen.y + seen.height * (isCell ? share : 0.5));
            if (page.isHit(element, x, y)) return { ok: true, x, y, isChosen: isCell && isChosen(element) };
          }
        }
        if (!isSeen) return refuse('invisible');
        return refuse('obscured');
      }),

    confirm: (index, x, y) =>
      on<object>(index, 'no-element', (element) => {
        if (page.disabledOf(element)) return refuse('disabled');
        if (!page.visible(element)) return refuse('invisible');
        const aimedAt: About | null = Reflect.get(globalThis, '__evuAimedAt');
        Object.assign(globalThis, { __evuAimedAt: null }); // below the pointer, many a row shows more
        if (page.isCell(element)) Object.assign(globalThis, { __evuCell: cellNow(element) });
        const isSame = aimedAt === null || isSameRecord(element, aimedAt, aboutOf(element));
        return isSame && page.isHit(element, x, y) ? { ok: true } : refuse('moved');
      }),

    isDisabled: (index) =>
      on<{ isDisabled: boolean }>(index, 'no-element', (element) => ({
        ok: true,
        isDisabled: page.disabledOf(element),
      })),
    isClosed: (index, x, y) =>
      on<{ isClosed: boolean }>(index, 'detached', (element) => {
        const [last, now, at] = [lastCell(), cellNow(element), focused()];
        // Many a table marks each cell of a selected row, and tells how many are selected.
        const isSame =
          last?.element === element &&
          (last.isInSelected === now.isInSelected
            ? last.markup === now.markup && last.words === now.words
            : last.content === now.content);
        return { ok: true, isClosed: isSame && page.isHit(element, x, y) && !(at && page.isTextEntry(at)) };
      }),

    focus: (index, replace, until) =>
      on<FocusedField>(index, 'detached', (element) => {
        if (Date.now() > until) return refuse('refused');
        const isLocked = get(element as HTMLInputElement, 'readOnly') === true;
        if (isLocked || !page.isTextEntry(element) || page.roleOf(element) !== 'textbox') return refuse('not-text');
        const editor = page.editorIn(element);
        if (editor) return focusInFrame(element, editor, replace);
        const isHost = page.isEditingHost(element);
        if (isHost && page.sceneryAmong([element]).has(element)) return refuse('not-text');
        if (page.credentialOf(element)) return refuse('password');
        const isPicker = page.isPicker(element); // always replaced
        const shown = page.isKeyBox(element) ? page.heldTextOf(element) : undefined;
        if ((replace || isPicker) && hands.isUnsent(element, shown)) return refuse('persons-text');
        hands.take();
        const isPersons = hands.isUnsent(element); // nothing of theirs is replaced
        const isNew = focused() !== element;
        const isLeftToPage = !replace && !isPersons && isNew && cursorToEnd(element);
        get(element, 'focus').call(element);
        if (focused() !== element) return refuse('not-focusable');
        hands.aimAt(element);
        // A hand would have clicked there, and many a page selects what a field holds only then.
        if (isLeftToPage && (element as HTMLInputElement).value) get(element, 'click').call(element);
        if (replace && isHost) getSelection()?.selectAllChildren(element);
        else if (replace) (element as HTMLInputElement).select();
        else if (!isLeftToPage && (isHost || isPersons || !isPlaced(element as HTMLInputElement)))
          getSelection()?.modify('move', 'forward', 'documentboundary');
        const multiline = isHost ? !page.matches(element, '[aria-multiline=false]') : page.tag(element) === 'textarea';
        const endsByKey = page.isKeyBox(element) || (isHost && page.boxOf(element).height > innerHeight);
        return { ok: true, multiline, isPicker, endsByKey };
      }),

    meetText: (index, joint) =>
      on<{ missing: string }>(index, 'detached', (element) => {
        const text = page.heldTextOf(element);
        const isEmpty = !text.trim();
        if (joint === null) {
          // What a search was for is nobody's text.
          return isEmpty || hands.isSearch(element) ? { ok: true, missing: '' } : refuse('holds-text');
        }
        if (isEmpty) return { ok: true, missing: /[^\s,;|][^\S\n]*$/.test(joint) ? joint.replace(/^.*\n/s, '') : '' };
        let there = joint.length;
        while (!text.endsWith(joint.slice(0, there))) there--;
        return { ok: true, missing: joint.slice(there) };
      }),

    own: (index, botId, replaces, text) =>
      on<object>(index, 'detached', (element) => {
        const { body, hands: its } = page.editorIn(element) ?? { body: element, hands };
        const standing = page.holdsPagesNumber(element) ? 'typed' : 'kept'; // the bot was shown it
        its.own(body, botId, replaces || page.isPicker(element) ? 'replaced' : standing, text);
        if (body !== element) return { ok: true };
        // Many a field puts the cursor elsewhere soon after it has got the focus: the text would go in beside the old one.
        if (replaces && !page.isEditingHost(element) && hands.isAimed()) (element as HTMLInputElement).select();
        // What stands in an editor that opens beside another field, such as a search, is somebody's draft.
        Object.assign(globalThis, { __evuTypist: page.isEditingHost(element) ? botId : undefined });
        return { ok: true };
      }),

    // Such a field takes keys only, each for a part of its value, in an order that no page can learn.
    setPicker: (index, value, until) =>
      on<object>(index, 'detached', (element) => {
        if (Date.now() > until) return refuse('refused');
        const probe = Object.assign(element.cloneNode() as HTMLInputElement, { value }); // with its limits
        if (probe.value.toLowerCase() !== value.toLowerCase()) return refuse('not-picked');
        Object.assign(element, { value });
        for (const type of ['input', 'change'])
          element.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }));
        return { ok: true };
      }),

    maySuggest: (index) =>
      on<{ maySuggest: boolean }>(index, 'detached', (element) => {
        // Many a field for numbers turns the browser's off, and has none: the wait for them would cost a second.
        const TURNED_OFF = '[autocomplete=off i]:not([type=number i],[role=spinbutton i])';
        const SUGGESTS = `${TURNED_OFF},[aria-autocomplete],[aria-haspopup],[role=combobox i]`;
        return { ok: true, maySuggest: page.matches(element, SUGGESTS) };
      }),
    finishText: (index) =>
      on<object>(index, 'detached', (element) => {
        const isBots = focused() === element && !hands.isUnsent(element) && !hands.isSearch(element);
        if (isBots && !page.isEditingHost(element) && !page.isFrame(element) && !isAsked(element)) noteChange(element);
        return { ok: true };
      }),

    choose: (index, option, among, judged, until) =>
      on<object>(index, 'detached', (element) => {
        if (Date.now() > until) return refuse('refused');
        if (!(element instanceof HTMLSelectElement)) return refuse('own-list');
        if (page.disabledOf(element)) return refuse('disabled');
        if (element.multiple && among === 'refuse') return refuse('takes-several');
        if (!page.optionMeant(element, option)) return refuse('no-option');
        hands.take();
        get(element, 'focus').call(element);
        const found = page.optionMeant(element, option); // many a list is filled anew as it gets the focus
        if (!found || (judged !== null && page.optionWords(found) !== judged)) return refuse('detached');
        const before = [...element.selectedOptions];
        if (element.multiple && among === 'replace') for (const one of before) one.selected = false;
        found.selected = true;
        if (before.length === element.selectedOptions.length && before.includes(found)) return { ok: true };
        for (const type of ['input', 'change'])
          element.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }));
        return { ok: true };
      }),

    leaveField: (to, until) => {
      if (Date.now() > until) return refuse('refused');
      const left = focused() as HTMLElement | null;
      const goTo = (next?: HTMLElement) => {
        hands.take();
        if (next) get(next, 'focus').call(next); // at once: what is open around both would close in between
        if (left && focused() === left) get(left, 'blur').call(left);
        return { ok: true as const };
      };
      // What a search has found may go with its cursor.
      if (to === null) return !left || hands.keepsFocus('key') || hands.isSearch(left) ? { ok: true } : goTo();
      return on<object>(to, 'detached', (element) => {
        if (page.disabledOf(element)) return refuse('disabled');
        if (!page.formOf(element)) return refuse('no-form');
        if (left !== element) return goTo(element);
        // Enter in a field sends it from there: what closes or empties itself once it is left must not.
        hands.take();
        if (page.isTextEntry(element)) noteChange(element);
        return { ok: true };
      });
    },

    submit: (index, until) =>
      on<object>(index, 'detached', (element) => {
        if (Date.now() > until) return refuse('refused'); // the page was frozen, and the bot has been told so
        if (page.disabledOf(element)) return refuse('disabled');
        const form = page.formOf(element);
        if (!form) return refuse('no-form');
        const control = element as HTMLButtonElement;
        const isSubmitter = get(control, 'form') === form && get(control, 'type') === 'submit';
        hands.take();
        try {
          HTMLFormElement.prototype.requestSubmit.call(form, isSubmitter ? element : null);
          return { ok: true };
        } catch {
          return refuse('refused');
        }
      }),

    picker: (index) =>
      on<{ via: string }>(index, 'no-element', (element) => {
        if (page.submits(element)) return refuse('submits');
        const via = pickerRule(element);
        return via ? { ok: true, via } : refuse('no-picker');
      }),
  };
};
