/** Which control of the live page a taught step means. It never guesses: in doubt it tells why there is none. */
import { isTeachSendStep, type TeachStep, type TeachTarget } from '@halvek/shared/domain/teach/step';
import { webPlainText } from '@halvek/shared/domain/web/credentialText';
import type { WebElement } from '@halvek/shared/domain/web/page';
import type { WebPageScan } from '../../web/browser/scan.ts';
import { BEGUN_NAME, echoKit, TYPED_VALUE_MARK } from '../page/echoKit.ts';
import { teachExactKey } from '../page/exactKey.ts';

export type Miss = 'target-not-found' | 'ambiguous-target' | 'target-changed';
type Resolution = WebElement | Miss;
type NameTest = (element: Pick<WebElement, 'name'>) => boolean;
/** The whole page, numbered by positions. */
export type ReplayPage = Pick<WebPageScan, 'elements' | 'places' | 'captions'>;

const TEACH_FUZZY_MIN = 0.6;
const SLOT_EDGES = /^[\p{L}\p{N}\p{M}](?:.*[\p{L}\p{N}\p{M}])?$/su;
const { canon } = echoKit('');

const foldName = (name: string): string =>
  webPlainText(name)
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

const wordsOf = (name: string) => new Set(foldName(name).match(/\S+/g));
/** The share of their words that both have. */
const nameSimilarity = (a: string, b: string): number => {
  const [left, right] = [wordsOf(a), wordsOf(b)];
  return left.size && right.size ? left.intersection(right).size / left.union(right).size : 0;
};

/**
 * Whether the text is these pieces in order, with something that `fills` between each two. No regular expression: a
 * page that writes both texts could keep one backtracking for minutes.
 */
const fitsPieces = (text: string, [first = '', ...rest]: string[], fills: (gap: string) => boolean): boolean => {
  let ends = text.startsWith(first) ? [first.length] : [];
  for (const piece of rest) {
    const starts = ends;
    ends = [];
    for (let at = 1; at <= text.length; at++) {
      if (text.startsWith(piece, at) && starts.some((start) => start < at && fills(text.slice(start, at))))
        ends.push(at + piece.length);
    }
  }
  return ends.includes(text.length);
};

/** Letters and digits only; where the person's value stood, anything may. */
const nameTest = ({ name }: TeachTarget): NameTest => {
  const words = name.split(TYPED_VALUE_MARK).flatMap((piece, at) => [at > 0 ? '*' : '', foldName(piece)]);
  const pieces = words.filter(Boolean).join(' ').split('*');
  return (element) => fitsPieces(foldName(element.name), pieces, () => true);
};

/** Symbols and signs count, too; where the person's value stood, one of this run's values must. */
const exactTest = ({ name }: Pick<TeachTarget, 'name'>, bound: readonly string[]): NameTest => {
  const pieces = teachExactKey(name).split(TYPED_VALUE_MARK);
  const values = new Set(bound.map(canon).filter(Boolean));
  return (element) =>
    fitsPieces(teachExactKey(element.name), pieces, (gap) => SLOT_EDGES.test(gap) && values.has(canon(gap)));
};

/** Whether a control bears exactly this taught name. */
export const isNamed = (taught: string, name: string, bound: readonly string[]): boolean =>
  exactTest({ name: taught }, bound)({ name });

/**
 * Whether a control names something that this run is about. So many begin with "S" or "HP" that only the whole word tells,
 * and a single letter or "12" says nothing.
 */
const isAboutRun = ({ name }: WebElement, bound: readonly string[]): boolean =>
  bound
    .map(foldName)
    .filter((value) => !/^(.?|\d\d)$/u.test(value))
    .some((value) => ` ${foldName(name)} `.includes(` ${value}${value.length > 2 ? '' : ' '}`));

/** Where the person's value stood, another control of the page can fit as well. */
export const isMasked = ({ name }: TeachTarget): boolean => name.includes(TYPED_VALUE_MARK);
const typeAgrees = ({ inputType: taught }: TeachTarget, { inputType: live }: WebElement) =>
  taught === null || live === null || taught === live;
const onlyOne = (elements: WebElement[]): Resolution => (elements.length === 1 ? elements[0]! : 'ambiguous-target');

/** For recordings that do not know the words around a control. */
const isOneOfSeveral = ({ ordinal, exactTwins }: TeachTarget) => ordinal > 0 || (exactTwins ?? 0) > 1;
/**
 * Of several controls of one name, the one among the very words that stood around it: its place in a list may be that of
 * another record by now. Links to one address are one control.
 */
const amongNamesakes = (target: TeachTarget, namesakes: WebElement[], { places }: ReplayPage): Resolution => {
  const distinct = [...new Map(namesakes.map((one) => [places[one.index]!.same, one])).values()];
  const { around = isOneOfSeveral(target) ? null : '' } = target;
  if (around === null) return namesakes.length > 1 ? onlyOne(distinct) : 'ambiguous-target';
  // What is chosen already, many a page also shows as a button above its list.
  const options =
    target.checked === null || target.role !== 'button' ? [] : distinct.filter((one) => one.checked !== null);
  if (around === '' && options.length === 1) return options[0]!;
  // Many a long form has its button above and below, and one of them is of another kind.
  if (around === '?' && distinct.length === target.exactTwins && target.role === 'button')
    return onlyOne(distinct.filter(({ inputType, name }) => inputType === target.inputType && name === target.name));
  const isMeant = ({ index }: WebElement) =>
    (['around', 'detail', 'furtherDown'] as const).some((kind) => places[index]![kind] === around);
  const meant = distinct.filter((one) => around !== '?' && isMeant(one));
  // Beside what this run has typed, such as how many of another product: there, the words around it are others.
  const isOfTyped = ({ index }: WebElement) => target.typedBeside && places[index]!.typedBeside;
  return onlyOne(meant.length > 0 ? meant : distinct.filter(isOfTyped));
};

const mostSimilar = (
  target: TeachTarget,
  ofRole: WebElement[],
  page: ReplayPage,
  bound: readonly string[],
): Resolution => {
  const candidates = ofRole.filter((element) => !element.disabled && typeAgrees(target, element));
  const named = candidates.filter(nameTest(target));
  // A name that is all mark fits every control, also the page's only one.
  const saysNothing = isMasked(target) && !foldName(target.name.replaceAll(TYPED_VALUE_MARK, ''));
  const exact = named.filter(exactTest(target, bound));
  // "Price" is not "Price ($)", nor "»" "«", where both are there.
  const fitting = saysNothing || (named.length > 1 && (isMasked(target) || exact.length > 0)) ? exact : named;
  if (named.length > 0) return fitting.length > 0 ? amongNamesakes(target, fitting, page) : 'ambiguous-target';
  if (!foldName(target.name)) return 'target-not-found';

  const otherNames = [target.label, target.nearby].map(foldName).filter(Boolean);
  const scores = candidates.map(({ name }) =>
    otherNames.includes(foldName(name)) ? 1 : nameSimilarity(target.name, name),
  );
  const best = Math.max(...scores);
  if (best < TEACH_FUZZY_MIN) return 'target-not-found';
  return amongNamesakes(
    target,
    candidates.filter((_, at) => scores[at] === best),
    page,
  );
};

const resolveTolerant: typeof mostSimilar = (target, ofRole, page, bound) => {
  const found = mostSimilar(target, ofRole, page, bound);
  if (typeof found === 'string' || !isMasked(target) || exactTest(target, bound)(found)) return found;
  if (target.role === 'select') return found; // by now, something else may be chosen in it
  const sameAs = ({ index }: WebElement) => page.places[index]!.same;
  // Taught with "Baker GmbH", a skill would take "Miller-Schulze GmbH" for "Miller", though "Miller Ltd" is there.
  // What else can be done with the one that was found begins otherwise, and bears its whole name.
  const [act = ''] = target.name.split(TYPED_VALUE_MARK).map(foldName);
  const own = wordsOf(found.name).difference(wordsOf(target.name.replaceAll(TYPED_VALUE_MARK, ' ')));
  const isForSame = ({ name }: WebElement) => !foldName(name).startsWith(act) && own.isSubsetOf(wordsOf(name));
  // Where a search has found nothing, many a page shows some other record.
  const isAnothers = own.size > 0 && own.isDisjointFrom(wordsOf(bound.join(' ')));
  const isDoubtful = ofRole.some(
    (other) => sameAs(other) !== sameAs(found) && isAboutRun(other, bound) && !isForSame(other),
  );
  return isAnothers || isDoubtful ? 'ambiguous-target' : found;
};

/** The person has allowed the control that they saw, and none that resembles it: "Resume" may stand where "Pause" did. */
const resolveAllowed: typeof resolveTolerant = (target, ofRole, page, bound) => {
  const twins = ofRole.filter(exactTest(target, bound));
  // Icons without a name are known by their number alone.
  if (twins.length === 0 || (!teachExactKey(target.name) && twins.length !== target.exactTwins))
    return resolveTolerant(target, ofRole, page, bound) === 'target-not-found' ? 'target-not-found' : 'target-changed';
  const twin = amongNamesakes(target, twins, page);
  if (typeof twin === 'string') return twin;
  if (twin.disabled) return 'target-not-found';
  return typeAgrees(target, twin) ? twin : 'target-changed';
};

/**
 * The fields of blank lines can share a mark, as each line has one of that name. Lines that hold something of their own are
 * records, and may stand in another order by now.
 */
const inOrder = (
  { exactOrdinal, exactTwins }: TeachTarget,
  namesakes: WebElement[],
  { places }: ReplayPage,
): Resolution => {
  const meant = namesakes.length === exactTwins ? namesakes[exactOrdinal ?? -1] : undefined;
  const isTold = (['around', 'detail', 'beside'] as const).some((kind) => {
    const mark = meant && places[meant.index]![kind];
    const others = namesakes.filter((one) => one !== meant).map(({ index }) => places[index]![kind]);
    return mark && mark !== '?' && others.some(Boolean) && !others.includes(mark);
  });
  return meant && !isTold ? meant : 'ambiguous-target';
};

/** What was typed to find something, and the controls that the page showed before it suggested anything. */
export interface Search {
  text: string;
  before: readonly WebElement[];
}

/**
 * The suggestion of that very name, or else the only one with that word: "Miller" may be each of several. Only one that
 * begins with what was typed: others may create something of that name, or search for more.
 */
export const resolveSuggestion = (
  { role }: TeachTarget,
  { elements, places }: ReplayPage,
  { text, before }: Search,
): Resolution => {
  const value = foldName(text);
  const countIn = (all: readonly WebElement[], name: string) =>
    all.filter((one) => one.role === role && one.name === name).length;
  const named = elements
    .filter((element) => element.role === role)
    .map((element) => ({ element, name: foldName(element.name), same: places[element.index]!.same }))
    .filter(({ name }) => value && ` ${name}`.includes(` ${value}`));
  type Candidate = (typeof named)[number];
  const isExact = ({ name }: Candidate) => name === value;
  const hasWord = ({ name }: Candidate) => ` ${name} `.includes(` ${value} `);
  const suggested = named.filter(({ element: { name } }) => countIn(elements, name) > countIn(before, name));
  const [fitting = []] = [
    suggested.filter(isExact),
    suggested.filter(hasWord),
    suggested.filter(({ name }) => name.startsWith(value)),
    named.filter(isExact), // many a list is there all the time
  ].filter((some) => some.length > 0);
  const [found, ...others] = new Map(fitting.map((one) => [one.same, one])).values();
  if (!found) return 'target-not-found';
  /** Many a list shows some before anything is typed, and keeps them among what it finds. */
  const isBeside = ({ element: { index } }: Candidate) => {
    const [from, to] = [index, found.element.index].toSorted((a, b) => a - b);
    return elements.slice(from, to).every((one) => one.role === role);
  };
  const hasRival = () => named.some((one) => one.same !== found.same && hasWord(one) && isBeside(one));
  return others.length > 0 || !found.name.startsWith(value) || (!isExact(found) && hasRival())
    ? 'ambiguous-target'
    : found.element;
};

/**
 * Whether a link leads to such a page as the taught one did, if that is known, and to no form for a new record or another
 * search. Many a button is a link to "#".
 */
const leadsTo = (url: string, page: string | undefined, value: string): boolean => {
  const { origin, pathname, searchParams } = new URL(url);
  const parts = (origin + pathname).split('/');
  const taught = page?.split('/') ?? parts.map(() => '*');
  const fits = (part: string, at: number) =>
    part === taught[at] || (taught[at] === '*' && !/^(new|add|create|search)$/i.test(part));
  const isOfText = searchParams.values().some((one) => foldName(one).includes(value));
  return !url.includes('#') && parts.length === taught.length && parts.every(fits) && !isOfText;
};

/**
 * What a search has found: the one result that bears the text where the taught one did, at its beginning or behind other
 * words. What else a row or a card says, such as its price, may differ. Only what leads to the record: beside its name, a
 * button may say what is done with it, and that may be the opposite by now. `next` is the page on which the skill goes on.
 */
export const resolveFound = (
  step: TeachStep,
  { elements, places, links }: ReplayPage & Pick<WebPageScan, 'links'>,
  { text, before }: Search,
  next?: string,
): WebElement | null => {
  const { role, name: taught } = step.target!;
  const value = foldName(text);
  const leadsThere = role === 'other' || (role === 'link' && !isTeachSendStep(step));
  if (step.kind !== 'click' || !leadsThere || !value || !isMasked(step.target!)) return null;
  const isFirst = (name: string, words: string) =>
    [/^/, /^[\d ]+/].some((number) => foldName(name).replace(number, '').startsWith(words));
  const isHalf = taught === BEGUN_NAME;
  const isTaughtFirst = isFirst(taught, foldName(TYPED_VALUE_MARK));
  /** Behind other words, the text may also stand in an offer to add it. */
  const isNoOffer = ({ index, name }: WebElement) =>
    role === 'link'
      ? links.some((link) => link.index === index && leadsTo(link.url, next, value))
      : before.some((one) => one.role === role && one.name === name);
  // Taught with "Ann: Lunch", a skill opens no "Bob: Party with Eva" for Eva.
  const isAsTaught = (one: WebElement) =>
    (isTaughtFirst && isFirst(one.name, value)) || ((!isTaughtFirst || isHalf) && isNoOffer(one));
  // Elsewhere, a number is a price, or counts something.
  const numbered = /^[\d ]+$/.test(value) && `${foldName(`${taught.split(TYPED_VALUE_MARK)[0]} ${value}`)} `;
  const bears = (name: string) => (numbered ? `${name} `.startsWith(numbered) : ` ${name}`.includes(` ${value}`));
  const named = elements.filter((one) => one.role === role && bears(foldName(one.name)) && isAsTaught(one));
  const [fitting = []] = [
    named.filter(({ name }) => foldName(name) === value),
    named.filter(({ name }) => ` ${foldName(name)} `.includes(` ${value} `)),
    isHalf && !/\d$/.test(value) ? named : [],
  ].filter((some) => some.length > 0);
  const [found, ...others] = new Map(fitting.map((one) => [places[one.index]!.same, one])).values();
  return found && others.length === 0 ? found : null;
};

/** `bound`: the values that this run was given or has typed. `byOrder`: nothing else tells the control from its namesakes. */
export const resolveTeachTarget = (
  target: TeachTarget,
  page: ReplayPage,
  { allowedSend, byOrder = false, bound }: { allowedSend: boolean; byOrder?: boolean; bound: readonly string[] },
): Resolution => {
  const ofOwnRole = page.elements.filter(({ role }) => role === target.role);
  // Older skills know the button that opens a list as any other.
  const mayBeList = target.role === 'button' && !ofOwnRole.some(nameTest(target));
  const ofRole = mayBeList ? page.elements.filter(({ role }) => /^(button|select)$/.test(role)) : ofOwnRole;
  if (byOrder) return inOrder(target, ofRole.filter(exactTest(target, bound)), page);
  const found = (allowedSend ? resolveAllowed : resolveTolerant)(target, ofRole, page, bound);
  if (found !== 'ambiguous-target' || target.role !== 'select' || !target.nearby || target.around) return found;
  // Many a list that the page draws has no name but what is chosen in it: a person goes by the words beside it.
  const isBeside = ({ index }: WebElement) =>
    page.captions.some((one) => one.index === index && foldName(one.text) === foldName(target.nearby));
  return onlyOne(ofRole.filter(nameTest(target)).filter(isBeside));
};
