import type { Prelude } from '../../web/page/pictures.ts';
import type { RawTeachContext, RawTeachTarget, TeachAct } from '../recorder/events.ts';
import type { Bearing } from './bearing.ts';

interface Values {
  mark: string;
  /** Hides them by the mark. */
  mask: (text: string) => string;
  /** Leaves out what stands in fields of its own. */
  borneBy: (text: string, own: string[]) => Bearing | null;
}

/** An element in the page's own words, by the very names that a replay will read, and without what was typed. */
export const describe = (
  page: Prelude,
  { mark, mask, borneBy }: Values,
  exactKey: (name: string) => string,
  monthOf: (element: Element, name: string) => string,
  typed: Element[],
) => {
  const { attr, get, tag, norm } = page;
  const [SCOPE_SEGMENT, TEXT_MAX] = [300, 120];
  const NOT_SENDING_ROLES =
    /^(checkbox|switch|radio|menuitemcheckbox|menuitemradio|tab|option|combobox|listbox|textbox|searchbox|slider|spinbutton)$/;
  const clip = (text: string | null | undefined) => norm(text).slice(0, TEXT_MAX);
  const roleAttr = (element: Element) =>
    page.isOption(element) ? 'option' : (attr(element, 'role') ?? '').toLowerCase();

  /** What tells its record: the typed value in a place where no namesake has one. */
  const bearsOf = (element: Element, namesakes: Element[], isNamedSo: boolean) => {
    const borneAt = (one: Element) =>
      page.recordsOf(one, namesakes).flatMap(({ area, said }) => {
        const own = typed.filter((box) => page.contains(area, box)).map((box) => page.heldTextOf(box));
        return said.flatMap(({ place, text }) => {
          const isOneOfMany = !isNamedSo && said.filter((one) => one.place === place).length > 1; // of a whole list
          const how = isOneOfMany ? null : borneBy(text, own);
          return how && (how !== 'begun' || !place.startsWith('^')) ? [{ place, how }] : [];
        });
      });
    const others = namesakes.filter((one) => one !== element).flatMap(borneAt);
    const telling = borneAt(element).filter(({ place }) => !others.some((other) => other.place === place));
    const best = (['whole', 'first', 'within', 'begun'] as const).find((how) => telling.some((one) => one.how === how));
    const bears = telling.find(({ how }) => how === best);
    return bears && { bears };
  };

  const placeOf = (element: Element, role: string, name: string) => {
    const masked = mask(name);
    const key = exactKey(masked);
    // Masking is slow, and only a name with a mark can equal another one that was masked.
    const isSame = (other: string) => other === name || exactKey(masked === name ? other : mask(other)) === key;
    const place = { ordinal: 0, exactOrdinal: 0, exactTwins: 1 };
    const namesakes = [element];
    let isPassed = false;
    for (const other of page.candidateElements()) {
      isPassed ||= other === element;
      const plainName = page.plainNameOf(other);
      if (other === element || (plainName && !isSame(clip(plainName))) || page.roleOf(other) !== role) continue;
      const otherName = clip(plainName ?? page.nameOf(other));
      if (!isSame(otherName) || !page.visible(other)) continue;
      if (otherName === name) namesakes.push(other);
      place.exactTwins++;
      if (isPassed) continue;
      place.exactOrdinal++;
      if (otherName === name) place.ordinal++;
    }
    const isOfTyped = /^(button|link)$/.test(role) && page.ownerAmong(namesakes, typed) === element;
    const marks = {
      around: page.markOf(element, namesakes),
      ...bearsOf(element, namesakes, masked !== name),
      ...(isOfTyped && { typedBeside: true }),
    };
    return isPassed ? { ...place, ...marks } : { ...place, ...marks, exactOrdinal: null, exactTwins: null };
  };

  /** Many a list that the page draws is called what is chosen in it, too: "Language English". */
  const withoutChosen = (element: Element, name: string) => {
    const chosen = page.chosenText(element);
    if (chosen && name.endsWith(` ${chosen}`)) return name.slice(0, -chosen.length) + mark;
    return chosen && name.startsWith(`${chosen} `) ? mark + name.slice(chosen.length) : name;
  };

  /** `isListed`: a bot may find it. To place it among others is slow on a large page. */
  const target = (element: Element, isListed = true): RawTeachTarget => {
    const [role, name] = [page.roleOf(element), clip(page.nameOf(element))];
    const maxLength = get(element as HTMLInputElement, 'maxLength');
    // In a table, the cell before may hold what was typed last.
    const besides = [
      page.neighbourText(element, page.authoredText),
      page.captionOf(element),
      page.columnOf(element),
      page.ownerText(element, true),
    ].map(clip);
    return {
      role: role as RawTeachTarget['role'],
      name: withoutChosen(element, mask(name)),
      inputType: page.inputType(element) as RawTeachTarget['inputType'],
      label: mask(clip(page.labelText(element, page.authoredText))),
      nearby: mask(besides.find((words) => words && mask(words) === words) ?? besides.find(Boolean) ?? ''),
      ...(isListed ? placeOf(element, role, name) : { ordinal: 0, exactOrdinal: null, exactTwins: null, around: '?' }),
      month: mask(monthOf(element, name)),
      credential: page.credentialOf(element),
      maxLength: maxLength >= 0 ? Math.min(maxLength, 1_000_000) : null,
      inDialog: page.dialogOf(element) !== null,
      checked: null,
    };
  };

  const context = (element: Element, implicitSubmit = false): RawTeachContext => {
    const dialog = page.dialogOf(element);
    return {
      submit: implicitSubmit ? mask(clip(page.enterPresses(element))) : '',
      dialog: mask(clip(dialog && attr(dialog, 'aria-label'))),
      // A mark may be longer than what it hides.
      scope: page.questionAt(element).map((line) => mask(line).slice(0, SCOPE_SEGMENT)),
    };
  };

  /** By what the element is, never by its words. */
  const act = (element: Element): TeachAct => {
    const role = roleAttr(element);
    if (NOT_SENDING_ROLES.test(role) || page.roleOf(element) === 'select') return 'none';
    if (role === 'button' || role === 'menuitem') return 'send';
    if (element instanceof HTMLInputElement)
      return /^(submit|button|image|reset)$/.test(element.type) ? 'send' : 'none';
    if (/^(select|textarea|summary)$/.test(tag(element))) return 'none';
    // Also within a form: many a list of records is one. If a page's script sends it, the request tells.
    return page.isPlainLink(element) ? 'link' : 'send';
  };

  /** Also a click on what is chosen there already. A list below a text box may let go of that instead. */
  const closesList = (option: Element): boolean => {
    const id = page.closest(option, '[role=listbox]')?.id;
    const opener = id && page.all(document, '[aria-expanded=true]').find((one) => attr(one, 'aria-controls') === id);
    return Boolean(opener) && !page.isTextEntry(opener as Element);
  };

  /** The state in which the click leaves a toggle. A native one has flipped already; others flip after us. */
  const chosen = (element: Element): boolean | null => {
    const [state, role] = [page.checkedOf(element), roleAttr(element)];
    if (state === null || tag(element) === 'input') return state;
    const isOneOfMany = role === 'option' && page.closest(element, '[aria-multiselectable="true"]');
    if (role === 'option' && !isOneOfMany && closesList(element)) return null;
    if (state && !isOneOfMany && attr(element, 'role') === null) return null; // nothing says whether its list takes several
    return isOneOfMany || /^(checkbox|switch|menuitemcheckbox)$/.test(role) ? !state : true;
  };

  return { target, context, act, chosen };
};
