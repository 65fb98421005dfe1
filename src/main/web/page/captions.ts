import type { Surroundings } from './surroundings.ts';

export type Captions = ReturnType<typeof captions>;

/** The words beside a control that nothing names: in many a form they are bare text, and no label. */
export const captions = (before: Surroundings) => {
  const { get, all, matches, parentOf, tag, norm, canBeAuthored, authoredText } = before;
  const [MAX_LEVELS, MAX_WORDS] = [5, 60];
  /** Beyond it, words are about something else. */
  const GROUPS = 'form,fieldset,table,tr,li,[role=row],[role=group],dialog,[role=dialog],body';

  const holdsControl = (element: Element) =>
    [...(matches(element, before.INTERACTIVE) ? [element] : []), ...all(element, before.INTERACTIVE)].some(
      before.visible,
    );
  const isNamedLink = (element: Element) => tag(element) === 'a' && norm(authoredText(element)) !== '';
  /** Without the marks around them, and of a long text what is nearest. */
  const tidy = (text: string, isBefore: boolean): string => {
    const words = norm(text).replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N})]+$/gu, '');
    if (words.length <= MAX_WORDS) return words;
    return isBefore ? words.slice(-MAX_WORDS).replace(/^\S*\s/, '') : words.slice(0, MAX_WORDS).replace(/\s\S*$/, '');
  };
  /** The first words on that side, unless another control comes first. They are its own, then. */
  const wordsAt = (element: Element, side: 'previousSibling' | 'nextSibling'): string | null => {
    const parent = parentOf(element);
    if (!parent || !canBeAuthored(parent)) return null;
    for (let node = get(element, side); node; node = get(node, side)) {
      if (node instanceof Element && isNamedLink(node)) continue; // "Help" often stands between a field and its name
      if (node instanceof Element && holdsControl(node)) return null;
      const text = node instanceof Text ? node.data : node instanceof Element ? authoredText(node) : '';
      const words = tidy(text, side === 'previousSibling');
      if (words) return words;
    }
    return '';
  };
  const captionOf = (element: Element): string => {
    if (before.isCell(element)) return tidy(before.columnOf(element), false);
    const folder = before.folderOf(element);
    if (folder) return before.nameOf(folder);
    if (/^(checkbox|radio)$/.test(before.roleOf(element))) {
      const after = wordsAt(element, 'nextSibling');
      if (after) return after;
    }
    for (let at: Element | null = element, level = 0; at && level < MAX_LEVELS; at = parentOf(at), level++) {
      if (level > 0 && matches(at, GROUPS)) break;
      const words = wordsAt(at, 'previousSibling');
      if (words) return words;
      if (words === null) break;
    }
    return tidy(before.columnOf(element), false);
  };

  return { ...before, captionOf };
};
