/** Writes changed sections into the text of the memory file. Whatever did not change stays as and where it is. */
import { ARCHIVED_HEADING, MEMORY_SECTIONS, parseSections, readLines, type Sections, UPDATED_AT } from './format.ts';

const NO_LINES = { recent: [], archived: [] };

/** Changes keep the order of lines: they only take some out, and add others at the end. */
const compare = (before: readonly { at: number; text: string }[], after: readonly string[]) => {
  let kept = 0;
  const removed = before.filter(({ text }) => text !== after[kept] || (kept++, false)).map(({ at }) => at);
  return { removed, added: after.slice(kept) };
};

export const writeSections = (text: string, sections: Sections, now: Date): string => {
  const end = text.includes('\r\n') ? '\r' : '';
  const lines = text.split('\n');
  const known = readLines(text);
  const gone = new Set<number>();
  /** New lines, by the line above them; -1 stands for the top. */
  const below = new Map<number, string[]>();
  const insert = (at: number, added: readonly string[]) =>
    added.length > 0 && below.set(at, [...(below.get(at) ?? []), ...added]);
  const lastText = (until = lines.length) => lines.findLastIndex((line, at) => at < until && line.trim());

  const addSection = (name: string, { recent, archived }: { recent: string[]; archived: string[] }) => {
    const block = [`## ${name}`, ...recent, ...(archived.length > 0 ? ['', ARCHIVED_HEADING, ...archived] : [])];
    const order: readonly string[] = MEMORY_SECTIONS;
    const next = known.find(({ is, section }) => is === 'heading' && order.indexOf(section) > order.indexOf(name));
    if (next && order.includes(name)) insert(next.at - 1, [...block, '']);
    else insert(lastText(), [...(lastText() === -1 ? [] : ['']), ...block]);
  };

  const before = parseSections(text);
  const linesOf = Map.groupBy(known, ({ section }) => section);
  for (const [name, after] of sections) {
    const own = linesOf.get(name) ?? [];
    const items = (tier: 'recent' | 'archived') => own.filter((line) => line.is === 'item' && line.tier === tier);
    const size = ({ recent, archived } = before.get(name) ?? NO_LINES) => recent.length + archived.length;
    const heading = own.findLast(({ is }) => is === 'heading');
    if (!heading) {
      if (size(after) > 0) addSection(name, after);
      continue;
    }
    const recent = compare(items('recent'), after.recent);
    const archived = compare(items('archived'), after.archived);
    for (const at of [...recent.removed, ...archived.removed]) gone.add(at);
    insert(items('recent').findLast(({ at }) => at > heading.at)?.at ?? heading.at, recent.added);

    const archivedHeading = own.findLast(({ is }) => is === 'archivedHeading');
    if (archivedHeading) {
      insert(items('archived').findLast(({ at }) => at > archivedHeading.at)?.at ?? archivedHeading.at, archived.added);
    } else if (archived.added.length > 0) insert(own.at(-1)!.at, ['', ARCHIVED_HEADING, ...archived.added]);

    // A heading goes with the last line below it, and the blank line between them.
    const isEmptied = (now: number, then: number) => now === 0 && then > 0;
    const withBlankAbove = (at: number) => [at, ...(at > 0 && !lines[at - 1]!.trim() ? [at - 1] : [])];
    if (isEmptied(after.archived.length, items('archived').length))
      for (const { at, is } of own) if (is === 'archivedHeading') withBlankAbove(at).forEach((line) => gone.add(line));
    if (isEmptied(size(after), size()))
      for (const { at, is } of own) if (is === 'heading') withBlankAbove(at).forEach((line) => gone.add(line));
  }

  const stamp = `_Updated at ${now.toISOString()}_${end}`;
  const stampAt = lines.findIndex((line) => UPDATED_AT.test(line));
  if (stampAt !== -1) lines[stampAt] = stamp;
  const withEnd = (added: readonly string[] = []) => added.map((line) => line + end);
  const last = lines.length - 1; // without an end: the next line follows right after it
  if (below.has(last)) lines[last] += end;
  const written = [
    ...withEnd(below.get(-1)),
    ...lines.flatMap((line, at) => [...(gone.has(at) ? [] : [line]), ...withEnd(below.get(at))]),
  ]
    .join('\n')
    .replace(below.has(last) ? /\r$/ : /$^/, '');
  if (stampAt !== -1) return written;
  if (!text.trim()) return `# Project memory\n\n${stamp}\n\n${written.trim()}\n`;
  const first = written.search(/^##\s+\S/m);
  return first === -1 ? written : `${written.slice(0, first)}${stamp}\n${end}\n${written.slice(first)}`;
};
