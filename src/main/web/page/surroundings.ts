import type { Place, Said } from './contract.ts';
import type { Visibility } from './visibility.ts';

export type Surroundings = ReturnType<typeof surroundings>;

/** The words around a control: the question that a press on it answers, and what tells it from others of its name. */
export const surroundings = (before: Visibility) => {
  const { get, attr, matches, closest, parentOf, tag, norm, computedOf, authoredText } = before;
  const [LINES, LINE, CHARS, HOSTS] = [40, 300, 3000, 8];
  /** So far from an answer its question may stand, with so few controls around both. */
  const [LEVELS, CHOICES] = [4, 6];
  const LINK_ACTION_ATTRS = `onclick data-method data-turbo-method data-confirm data-turbo-confirm data-remote hx-post
    hx-put hx-patch hx-delete formaction`.split(/\s+/);
  const SUBMITS = 'button:not([type]),button[type=submit],input[type=submit],input[type=image]';
  const BUTTONS = `${SUBMITS},button[type=button],input[type=button]`;

  /** Slots, and many a component, have no box of their own: only what is in them. */
  const isDrawn = (element: Element | null): boolean =>
    element !== null &&
    (computedOf(element).display === 'contents' ? isDrawn(parentOf(element)) : element.checkVisibility());
  /** The browser itself leaves out what stands in a shadow root or a slot. */
  const shownText = (element: HTMLElement): string =>
    before.isDeep(element)
      ? Array.from(
          before.textsIn(element).filter((text) => isDrawn(parentOf(text))),
          ({ data }) => data,
        ).join('')
      : get(element, 'innerText');
  const OTHER_CHOICES = `a,label,script,style,${before.INTERACTIVE}`;
  /** What it says, without its controls and their labels: "Cancel" stands beside every "Save". */
  function* saidIn(root: Element) {
    for (const text of before.textsIn(root)) {
      const parent = parentOf(text);
      if (isDrawn(parent) && !closest(parent!, OTHER_CHOICES)) yield get(text, 'textContent');
    }
  }
  /** Of a web component around the dialog, which may be the whole app, only what it was given. */
  function* textsOf(root: Element, dialog: Element) {
    for (const name of ['aria-label', 'title', 'label', 'heading']) yield attr(root, name);
    for (const name of ['aria-labelledby', 'aria-describedby']) yield* before.referredBy(root, name).map(before.textIn);
    for (const part of root === dialog ? [root] : get(root, 'children')) yield* saidIn(part);
  }
  const isSmall = (area: Element) => {
    // Finds that one button, and not the thousands that may follow.
    if (Element.prototype.getElementsByTagName.call(area, 'button')[CHOICES]) return false;
    let count = 0;
    return before.all(area, before.INTERACTIVE).every((control) => {
      if (!matches(control, '[type=hidden i]')) count++;
      return count <= CHOICES && !before.isTextEntry(control);
    });
  };
  const SUM =
    /(?:\p{Sc}|\b(?:eur|usd|gbp|brl))\s?\d[\d.,]{0,15}|\d[\d.,]{0,15}\s?(?:\p{Sc}|(?:eur|usd|gbp|brl|euros?|reais|dollars?)\b)/iu;
  /**
   * Many a site asks on a page of its own: a form that only has buttons, or one alone, below its question. Of what asks
   * nothing, only a sum to pay counts: "Cancel any time" is written below many a price.
   */
  const questionOf = (element: Element): string[] => {
    const form = before.formOf(element);
    if (form && before.all(form, 'input,select,textarea').some((field) => before.isTextEntry(field))) return [];
    // Not through the boxes that a component draws around what it was given.
    const outOf = (part: Element) => get(part, 'parentElement') ?? before.hostAround(part);
    const component = before.componentsOf(element).at(-1);
    let around = outOf(form ?? element);
    let sum: string[] = [];
    for (let level = 0; around && level < LEVELS;) {
      if ((level > 0 || !form) && !isSmall(around)) break;
      const said = [...saidIn(around)].map(norm);
      const asked = said.filter((text) => text.includes('?'));
      const others = said.filter((text) => !asked.includes(text) || !SUM.test(text)); // a whole sum is told with its question
      sum = SUM.exec(others.join(' '))?.slice(0, 1) ?? []; // many a shop writes the currency in an element of its own
      if (asked.length > 0) return [...asked, ...sum];
      const isBareBox = component && before.contains(component, around) && !said.some(Boolean); // each button has some
      if (!isBareBox) level++;
      around = outOf(around);
    }
    return sum;
  };
  /** The words of the question that a press on it answers: those of its dialog, or of a page that only asks. */
  const questionAt = (element: Element): string[] => {
    const dialog = before.dialogOf(element);
    const roots = new Set([dialog].filter((root) => root !== null));
    for (let at = dialog, hosts = 0; at && hosts < HOSTS; hosts++) {
      at = before.hostAround(at);
      if (at) roots.add(at);
    }
    const lines = new Set<string>();
    let length = 0;
    for (const text of dialog ? roots.values().flatMap((root) => textsOf(root, dialog)) : questionOf(element)) {
      const line = norm(text).slice(0, LINE);
      if (!line || lines.has(line)) continue;
      length += line.length;
      if (length > CHARS || lines.size === LINES) break;
      lines.add(line);
    }
    return [...lines];
  };

  /**
   * The button that Enter presses in a field of a form: empty if there is none, null outside of forms. Where none sends the
   * form, a script may take Enter for a press on the first.
   */
  const enterPresses = (element: Element): string | null => {
    const form = before.formOf(element);
    if (!form) return null;
    // Not `form.elements`, which lacks pictures that send.
    const buttons = before.all(document, BUTTONS).filter((one) => before.formOf(one) === form);
    const submitting = buttons.filter((one) => matches(one, SUBMITS));
    const button = submitting.find((one) => before.formSentBy(one) === form) ?? submitting[0] ?? buttons[0];
    return button ? before.nameOf(button) : '';
  };

  /** Leads somewhere, and no script is known to do more. */
  const isPlainLink = (element: Element) =>
    tag(element) === 'a' &&
    !/^(#?!?$|javascript:)/i.test(norm(attr(element, 'href'))) &&
    !LINK_ACTION_ATTRS.some((name) => attr(element, name) !== null);
  const doSame = (one: Element, other: Element) =>
    one === other ||
    (isPlainLink(one) && isPlainLink(other) && (one as HTMLAnchorElement).href === (other as HTMLAnchorElement).href);

  const deedOf = (element: Element) => (isPlainLink(element) ? (element as HTMLAnchorElement).href : element);
  const SEVERAL = Symbol('several');
  const aboutGroup = <T>(answer: (group: Element[]) => T) => {
    const known = new Map<Element[], T>();
    return (group: Element[]): T => {
      if (!known.has(group)) known.set(group, answer(group));
      return known.get(group)!;
    };
  };
  /** What the namesakes within each element do. Asking it for every one of them takes seconds in a long list. */
  const deedsWithin = aboutGroup((namesakes) => {
    const deeds = new Map<Node, unknown>();
    for (const one of namesakes) {
      const deed = deedOf(one);
      for (let at: Element | null = one; at && deeds.get(at) !== SEVERAL; at = parentOf(at))
        deeds.set(at, deeds.has(at) && deeds.get(at) !== deed ? SEVERAL : deed);
    }
    return deeds;
  });
  const isShared = (node: Node, element: Element, namesakes: Element[]) => {
    const deeds = deedsWithin(namesakes);
    return deeds.has(node) && deeds.get(node) !== deedOf(element);
  };
  /** Beside a name, it may be a search: where that finds nothing, many a page shows somebody else. */
  const saysHowMany = (field: Element) => /^\s*\d{1,3}\s*$/.test(before.heldTextOf(field));
  /** The only one of several that has any of these fields beside it with a number, such as how many are to be bought. */
  const ownerAmong = (namesakes: Element[], fields: Element[]): Element | undefined => {
    const counts = fields.filter(saysHowMany);
    if (counts.length === 0) return undefined;
    const deeds = deedsWithin(namesakes);
    const ownerOf = (field: Element) => {
      let at: Element | null = field;
      while (at && !deeds.has(at)) at = parentOf(at);
      return at && deeds.get(at);
    };
    const owners = new Set(counts.map(ownerOf).filter((owner) => owner && owner !== SEVERAL));
    return owners.size === 1 ? namesakes.find((one) => owners.has(deedOf(one))) : undefined;
  };
  /** The largest area around a control that holds none of its namesakes. */
  const rowOf = (element: Element, namesakes: Element[]): Element => {
    let row = element;
    for (let at = parentOf(row); at && !isShared(at, element, namesakes); at = parentOf(at)) row = at;
    return row;
  };
  /** Those of its row, and what comes before that and is none of its namesakes' either. */
  const wordsUpTo = (element: Element, namesakes: Element[], read = authoredText): string => {
    const row = rowOf(element, namesakes);
    const isOwn = (node: Node) => !isShared(node, element, namesakes);
    let words = read(row);
    for (let node = get(row, 'previousSibling'); node && isOwn(node); node = get(node, 'previousSibling'))
      words = `${node instanceof Element ? read(node) : node instanceof Text ? node.data : ''} ${words}`;
    return words;
  };

  const isField = (element: Element) => before.isTextEntry(element) || tag(element) === 'select';
  /** Longer, it is no row but an area of the page, which its first words tell. */
  const [ROW, AREA] = [400, 120];
  const clipped = (words: string) => (words.length > ROW ? words.slice(0, AREA) : words);
  /** "12 minutes ago" is another time soon, and "3 comments" another number. */
  const PASSING =
    /há \d+ \p{L}+|\d+ (?:\p{L}+ (?:ago|atrás)|(?:comment|like|message|view|vote|comentário|curtida|resposta|voto)s?\b|repl(?:y|ies)\b|mensage(?:m|ns)\b)/giu;
  const lastingWords = (text: string) => norm(text.replace(PASSING, ''));
  const saidAround = aboutGroup(
    (namesakes) => new Set(namesakes.map((one) => lastingWords(wordsUpTo(one, namesakes)))),
  );
  const areRecords = aboutGroup(
    (namesakes) => new Set(namesakes.map((one) => besideOf(one, namesakes)).filter(Boolean)).size > 1,
  );
  /**
   * Before the first line of a list may stand what is about all of them, such as its heads. Where only fields name the records,
   * that would tell another one as soon as the list is sorted anew.
   */
  const withoutHeads = (words: string, element: Element, namesakes: Element[]): string => {
    const row = rowOf(element, namesakes);
    const line = closest(element, 'tr,[role=row]');
    if (line ? !before.contains(row, line) : !isField(element)) return words;
    const inRow = lastingWords(authoredText(row));
    return words !== inRow && saidAround(namesakes).has(inRow) && areRecords(namesakes) ? inRow : words;
  };
  const wordsKnown = aboutGroup(() => new Map<Element, string>());
  /** Empty if there are none but its own. */
  const wordsAround = (element: Element, namesakes: Element[]): string => {
    const known = wordsKnown(namesakes).get(element);
    if (known !== undefined) return known;
    let words = withoutHeads(lastingWords(wordsUpTo(element, namesakes)), element, namesakes);
    words = words === norm(authoredText(element)) ? '' : clipped(words);
    wordsKnown(namesakes).set(element, words);
    return words;
  };
  /**
   * What is this control's and none of its namesakes', as a digest: where a link leads, or else the words around it. Its
   * place among them may be another's soon. Fields with the same words are told apart as the site itself does, unless it
   * numbers them.
   */
  const aroundOf = (element: Element, namesakes: Element[]): string => {
    const others = namesakes.filter((one) => !doSame(one, element));
    if (others.length === 0) return '';
    if (isPlainLink(element)) return before.fingerprint((element as HTMLAnchorElement).href);
    const words = wordsAround(element, namesakes);
    const field = isField(element) ? attr(element, 'name') : null;
    if (field && !/\d/.test(field) && (!words || others.some((other) => wordsAround(other, namesakes) === words)))
      return before.fingerprint(`${words} ${field}`);
    return words ? before.fingerprint(words) : '?';
  };

  const [CELL, EDGE] = ['td,[role=gridcell],[role=cell]', 6];
  /** The cell of a table in which a field stands, or over which it lies: many a table has one field for all of them. */
  const cellOf = (field: Element): Element | null => {
    const { x, y, width, height } = before.boxOf(field);
    const below = () => Document.prototype.elementsFromPoint.call(document, x + width / 2, y + height / 2);
    const isAt = (cell: Element) => Math.hypot(before.boxOf(cell).x - x, before.boxOf(cell).y - y) < EDGE; // a dialog's is not
    return closest(field, CELL) ?? below().find((other) => matches(other, CELL) && isAt(other)) ?? null;
  };
  const columnOf = (element: Element): string => {
    const drawn = closest(element, '[role=gridcell][aria-colindex]');
    const grid = drawn && closest(drawn, '[role=grid],[role=treegrid]');
    const isOver = (head: Element) => attr(head, 'aria-colindex') === attr(drawn!, 'aria-colindex');
    const title = grid && before.all(grid, '[role=columnheader]').find(isOver);
    if (title) return norm(authoredText(title));
    const cell = closest(element, 'td');
    const table = cell && closest(cell, 'table');
    if (!(cell instanceof HTMLTableCellElement) || !(table instanceof HTMLTableElement)) return '';
    const head = table.rows[0]?.cells[cell.cellIndex];
    const isHead = head && tag(head) === 'th' && !before.all(head, before.INTERACTIVE).some(before.visible);
    return isHead ? authoredText(head) : '';
  };
  /** What is typed into a grid, or below the head of a column, is a record's. */
  const isInTable = (field: Element): boolean => {
    const cell = cellOf(field);
    return cell !== null && (attr(cell, 'role') === 'gridcell' || columnOf(cell) !== '');
  };
  /** The picture on a control, or the class by which the page's styles draw one. */
  const iconOf = (element: Element): string => {
    const parts = before.all(element, '*').slice(0, 20);
    const pictures = parts.flatMap((part) => ['d', 'href', 'xlink:href', 'src'].map((name) => attr(part, name)));
    const drawn = parts.length > 0 ? parts.filter((part) => tag(part) === 'i') : [element];
    const classes = drawn.map((part) => attr(part, 'class')?.replace(/\S*(?:hover|focus|active)\S*/gi, ''));
    return [...pictures, ...classes].join(' ');
  };
  /** Of the stars of a rating, this is what each means. In a list of records, it changes. */
  const rankOf = (element: Element) => (attr(element, 'role') === 'radio' && attr(element, 'aria-posinset')) || '';
  const alikeAmong = aboutGroup((namesakes) =>
    Map.groupBy(namesakes, (one) =>
      norm(`${before.inputType(one)} ${columnOf(one)} ${before.nameOf(one) ? '' : iconOf(one)} ${rankOf(one)}`),
    ),
  );
  /** The same for those that the words around them don't tell apart: by their kind, column and icon, and then their row. */
  const detailOf = (element: Element, namesakes: Element[]): string => {
    const [mark, alike] = [...alikeAmong(namesakes)].find(([, some]) => some.includes(element))!;
    const row = alike.length > 1 ? wordsAround(element, alike) : mark;
    return row ? before.fingerprint(`${mark} | ${row}`) : '?';
  };
  /**
   * What the page has put into the other fields of its line, as a digest: a list to fill in can name its records so. Empty once
   * somebody has typed there. Short numbers, such as those of the lines, name nothing.
   */
  const besideOf = (element: Element, namesakes: Element[]): string => {
    const alike = [...alikeAmong(namesakes).values()].find((some) => some.includes(element))!;
    const line = closest(element, 'tr,[role=row]') ?? rowOf(element, alike);
    const fields = before.all(line, 'input,textarea,select').filter((one) => one !== element && before.visible(one));
    if (fields.some(before.hasTakenTyping)) return '';
    const texts = fields.flatMap((field) => {
      if (tag(field) === 'select') return get(field as HTMLSelectElement, 'value') ? before.chosenIn(field) : [];
      return before.isTextEntry(field) && !before.credentialOf(field) ? [get(field as HTMLInputElement, 'value')] : [];
    });
    const words = norm(texts.join(' ').replace(/(?<!\d)\d{1,3}(?!\d)/g, ''));
    return /[\p{L}\d]/u.test(words) ? before.fingerprint(words) : '';
  };
  /** The first line of a list whose lines are told by their own words, if heads or a title stand before it. */
  const headedLine = aboutGroup((namesakes) => {
    if (namesakes.length < 2) return null; // the row of a lone one is the whole page
    const inRows = new Map(namesakes.map((one) => [one, lastingWords(authoredText(rowOf(one, namesakes)))]));
    const [headed, ...others] = namesakes.filter((one) => lastingWords(wordsUpTo(one, namesakes)) !== inRows.get(one));
    const words = new Set(inRows.values());
    const isTold = words.size === namesakes.length && !words.has('');
    return headed && others.length === 0 && isTold ? { element: headed, words: clipped(inRows.get(headed)!) } : null;
  });
  /** What tells the first line of a list as soon as another one stands above it: its heads do not any more. */
  const furtherDownOf = (element: Element, namesakes: Element[]): string => {
    if (isPlainLink(element)) return '?';
    const [mark, alike] = [...alikeAmong(namesakes)].find(([, some]) => some.includes(element))!;
    const [among, amongAlike] = [headedLine(namesakes), headedLine(alike)];
    if (among?.element === element) return before.fingerprint(among.words);
    return amongAlike?.element === element ? before.fingerprint(`${mark} | ${amongAlike.words}`) : '?';
  };
  /** What a later look at the page can know it by, or "?" if nothing tells it from others of its name. */
  const markOf = (element: Element, namesakes: Element[]): string => {
    const others = namesakes.filter((one) => !doSame(one, element));
    const telling = [furtherDownOf, aroundOf, detailOf].find((tell) => {
      const mark = tell(element, namesakes);
      return mark !== '?' && !others.some((other) => tell(other, namesakes) === mark);
    });
    return telling?.(element, namesakes) ?? '?';
  };
  const RECORD = 'tr,[role=row],li,[role=listitem],article,[role=article]';
  /** Many a page marks what was searched for, and be it half a word. */
  const isHalfWord = (part: Element) =>
    /^(mark|b|strong|em|i|u|span)$/.test(tag(part)) &&
    (/[\p{L}\p{N}]$/u.test((get(part, 'previousSibling') as Text | null)?.data ?? '') ||
      /^[\p{L}\p{N}]/u.test((get(part, 'nextSibling') as Text | null)?.data ?? ''));
  const [SAID_MAX, SAID_CHARS] = [60, 120];
  const placeIn = (area: Element, part: Element): string => {
    const steps: string[] = [];
    for (let at: Element | null = part; at && at !== area; at = parentOf(at)) {
      const alike = [...get(parentOf(at)!, 'children')].filter((one) => tag(one) === tag(at!));
      steps.unshift(attr(at, 'aria-colindex') ?? `${tag(at)}${alike.indexOf(at)}`);
    }
    return steps.join('>').slice(-SAID_CHARS);
  };
  const hasHand = (element: Element) => computedOf(element).cursor === 'pointer';
  const saidInRecord = new Map<Element, Said[]>();
  /** The cells of a row, the title of a card: each with its place there. */
  const saidOf = (area: Element): Said[] => {
    const known = saidInRecord.get(area);
    if (known) return known;
    const parts = new Map<Element, string>();
    for (const text of before.textsIn(area)) {
      let part = parentOf(text)!;
      if (!before.canBeAuthored(part) || !isDrawn(part)) continue;
      if (part !== area && isHalfWord(part)) part = parentOf(part)!;
      const record = closest(part, RECORD);
      if (record && record !== area && before.contains(area, record)) continue; // another one
      if (!parts.has(part) && !text.data.trim()) continue;
      if (!parts.has(part) && parts.size === SAID_MAX) break;
      parts.set(part, (parts.get(part) ?? '') + text.data);
    }
    // Of what is no row, only a part may be left once others are filtered out. A control may stand anywhere among others.
    const placeOf = (part: Element) => {
      if (matches(area, RECORD)) return placeIn(area, part);
      const around = parentOf(part)!;
      const isControl = matches(part, before.INTERACTIVE) || (hasHand(part) && !hasHand(around));
      return `^${isControl ? tag(part) : placeIn(around, part)}`;
    };
    const said = Array.from(parts, ([part, text]) => ({ place: placeOf(part), text: norm(text).slice(0, SAID_CHARS) }));
    saidInRecord.set(area, said);
    return said;
  };
  const FIELDS =
    'input:not([type=hidden i],[type=checkbox i],[type=radio i],[type=submit i],[type=button i]),textarea,select';
  /** What it is about: the rows in which it stands, and the card, the dialog or the part of the page around them. */
  const recordsOf = (element: Element, namesakes: Element[]) => {
    const rows: Element[] = [];
    for (let at = closest(element, RECORD); at; at = closest(parentOf(at)!, RECORD)) rows.push(at);
    let around = namesakes.length > 1 ? rowOf(element, namesakes) : before.dialogOf(element);
    if (!around) {
      around = element;
      for (let at = parentOf(element); at && before.all(at, FIELDS).length === 0; at = parentOf(at)) around = at;
    }
    return [...new Set([...rows, around])].map((area) => ({ area, said: saidOf(area) }));
  };
  const placesOf = (elements: Element[]): Place[] => {
    const groups = Map.groupBy(elements, (element) => `${before.roleOf(element)} ${before.nameOf(element)}`);
    const places = new Map<Element, Place>();
    const typed = elements.filter(before.hasTakenTyping);
    for (const group of groups.values()) {
      const owner = group.length > 1 && !isField(group[0]!) ? ownerAmong(group, typed) : undefined;
      for (const element of group) {
        const first = group.find((other) => doSame(other, element))!;
        const more = group.length > 1 && {
          detail: detailOf(element, group),
          furtherDown: furtherDownOf(element, group),
          ...(isField(element) && { beside: besideOf(element, group) }),
          ...(element === owner && { typedBeside: true }),
        };
        const records = recordsOf(element, group).map(({ area }) => [...saidInRecord.keys()].indexOf(area));
        places.set(element, { same: elements.indexOf(first), around: aroundOf(element, group), records, ...more });
      }
    }
    return elements.map((element) => places.get(element)!);
  };

  const OWNER = 60;
  /** Of controls with one name: the words that tell a person whose each is, without the controls that each row has. */
  const ownersOf = (groups: Element[][]): Map<Element, string> => {
    const several = groups.filter((group) => new Set(group.map(deedOf)).size > 1);
    const repeated = new Set(several.flat());
    const read = before.authoredReader((element) => repeated.has(element) || tag(element) === 'input');
    const owners = new Map<Element, string>();
    for (const group of several) {
      const inRows = group.map((element) => read(rowOf(element, group)));
      // Before the first row often stands what is about none of them, such as the heads of the table.
      const isTold = new Set(inRows.map(norm)).size === group.length;
      const said = isTold ? inRows : group.map((element) => wordsUpTo(element, group, read));
      const rows = said.map((text) => norm(text.slice(0, 50 * OWNER)).split(' '));
      const isSame = (at: number) => rows.every((words) => at < words.length - 1 && words[at] === rows[0]![at]);
      let start = 0; // of what they don't have in common
      if (rows.some((words) => words.join(' ').length > OWNER)) while (isSame(start)) start++;
      const texts = rows.map((words) => words.slice(start).join(' ').slice(0, OWNER).toWellFormed().trim());
      if (new Set(texts).size > 1) for (const [at, text] of texts.entries()) owners.set(group[at]!, text);
    }
    return owners;
  };

  return {
    ...before,
    shownText,
    questionAt,
    enterPresses,
    isPlainLink,
    cellOf,
    columnOf,
    isInTable,
    ownerAmong,
    markOf,
    recordsOf,
    placesOf,
    /** Of all records that were looked at, in that order. */
    allSaid: () => [...saidInRecord.values()],
    ownersOf,
  };
};
