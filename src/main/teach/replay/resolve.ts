/** Which control of the live page a taught step means. It never guesses: in doubt it tells why there is none. */
import type { TeachTarget } from '@halvek/shared/domain/teach/step';
import { webPlainText } from '@halvek/shared/domain/web/credentialText';
import type { WebElement, WebPageElements } from '@halvek/shared/domain/web/page';
import { echoKit, TYPED_VALUE_MARK } from '../page/echoKit.ts';
import { teachExactKey } from '../page/exactKey.ts';

export type Miss = 'target-not-found' | 'ambiguous-target' | 'target-changed';
type Resolution = WebElement | Miss;
type NameTest = (element: WebElement) => boolean;

const TEACH_FUZZY_MIN = 0.6;
const SLOT_EDGES = /^[\p{L}\p{N}\p{M}](?:.*[\p{L}\p{N}\p{M}])?$/su;
const { canon } = echoKit('');

const foldName = (name: string): string =>
  webPlainText(name)
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

/** The share of their words that both have. */
const nameSimilarity = (a: string, b: string): number => {
  const wordsOf = (name: string) => new Set(foldName(name).match(/\S+/g));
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

/** Whether a button with exactly this taught name is on the page. */
export const hasButton = (name: string, { elements }: Pick<WebPageElements, 'elements'>, bound: readonly string[]) =>
  elements.filter(({ role }) => role === 'button').some(exactTest({ name }, bound));

/** Where the person's value stood, another control of the page can fit as well. */
export const isMasked = ({ name }: TeachTarget): boolean => name.includes(TYPED_VALUE_MARK);
const typeAgrees = ({ inputType: taught }: TeachTarget, { inputType: live }: WebElement) =>
  taught === null || live === null || taught === live;
const onlyOne = (elements: WebElement[]): Resolution => (elements.length === 1 ? elements[0]! : 'ambiguous-target');

const resolveTolerant = (target: TeachTarget, ofRole: WebElement[], bound: readonly string[]): Resolution => {
  const candidates = ofRole.filter((element) => !element.disabled && typeAgrees(target, element));
  const named = candidates.filter(nameTest(target));
  // A name that is all mark fits every control, also the page's only one, and its ordinal says nothing.
  const saysNothing = isMasked(target) && !foldName(target.name.replaceAll(TYPED_VALUE_MARK, ''));
  if (named.length === 1 && !saysNothing) return named[0]!;
  if (named.length > 0 && isMasked(target)) return onlyOne(named.filter(exactTest(target, bound)));
  if (named.length > 1) return named[target.ordinal] ?? 'ambiguous-target';
  if (!foldName(target.name)) return 'target-not-found';

  const otherNames = [target.label, target.nearby].map(foldName).filter(Boolean);
  const scores = candidates.map(({ name }) =>
    otherNames.includes(foldName(name)) ? 1 : nameSimilarity(target.name, name),
  );
  const best = Math.max(...scores);
  return best >= TEACH_FUZZY_MIN ? onlyOne(candidates.filter((_, at) => scores[at] === best)) : 'target-not-found';
};

/** null when no control has exactly the taught name. */
const exactTwin = (target: TeachTarget, ofRole: WebElement[], bound: readonly string[]): Resolution | null => {
  const { name, ordinal, exactOrdinal, exactTwins } = target;
  const twins = ofRole.filter(exactTest(target, bound));
  if (!teachExactKey(name))
    return (exactOrdinal !== null && twins.length === exactTwins && twins[exactOrdinal]) || null;
  if (twins.length === 0) return null;
  if (exactOrdinal !== null) return twins[exactOrdinal] ?? 'target-not-found';
  if (twins.length === 1 || isMasked(target)) return onlyOne(twins);
  return twins.filter((twin) => twin.name.replace(/\s+/g, ' ').trim() === name)[ordinal] ?? 'ambiguous-target';
};

/** The person has allowed the control that they saw, and none that resembles it: "Resume" may stand where "Pause" did. */
const resolveAllowed = (target: TeachTarget, ofRole: WebElement[], bound: readonly string[]): Resolution => {
  const twin = exactTwin(target, ofRole, bound);
  if (!twin)
    return resolveTolerant(target, ofRole, bound) === 'target-not-found' ? 'target-not-found' : 'target-changed';
  if (typeof twin === 'string') return twin;
  if (twin.disabled) return 'target-not-found';
  return typeAgrees(target, twin) ? twin : 'target-changed';
};

/** `bound`: the values that this run was given or has typed. */
export const resolveTeachTarget = (
  target: TeachTarget,
  page: Pick<WebPageElements, 'elements' | 'window'>,
  { allowedSend, bound }: { allowedSend: boolean; bound: readonly string[] },
): Resolution => {
  const ofRole = page.elements.filter(({ role }) => role === target.role);
  const found = (allowedSend ? resolveAllowed : resolveTolerant)(target, ofRole, bound);
  // Twins were counted over the whole page. A list that begins in its middle would give those of another row.
  const hadTwins = target.ordinal > 0 || (target.exactTwins ?? 0) > 1;
  if (!hadTwins || !page.window?.first) return found;
  return typeof found !== 'string' || ofRole.some(nameTest(target)) ? 'ambiguous-target' : found;
};
