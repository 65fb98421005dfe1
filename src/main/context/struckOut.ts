/** What a person has struck out of the project's memory as wrong, although its file still says it. */
import type { ContextBlock } from '@halvek/shared/domain/contextEngine/knowledge';
import { cutText } from '@halvek/shared/values';
import { factKey, readLines } from '../project/memory/format.ts';
import { MAX_STATEMENT } from './ingest/ingestion.ts';
import type { ContextStoreRead } from './store/contract.ts';

/** The same words can hold in another section. A block is named as its section, but in lower case. */
const keyOf = (section: string, line: string): string =>
  `${section.toLowerCase()}\n${cutText(factKey(line), MAX_STATEMENT)}`;

/** The text is the file, or a part of it with the headings. */
export const struckOutOf = (store: ContextStoreRead, workspaceId: string, text: string) => {
  const lines = readLines(text).map((line) => keyOf(line.section, line.text));
  const told = new Set(lines);
  // A summary shows only the beginning of a long section, and may end within a line.
  const begun = lines.filter((key) => /[^\n]…$/.test(key)).map((key) => key.slice(0, -1));
  return store.struckOut(workspaceId).filter(({ subject, statement }) => {
    const key = keyOf(subject, statement);
    return told.has(key) || begun.some((start) => key.startsWith(start));
  });
};

/** A block of the project mirrors a section of that file. */
export const withoutStruckOut = (store: ContextStoreRead, block: ContextBlock): ContextBlock => {
  const [owner, section = ''] = block.label.split(':');
  if (owner !== 'project') return block;
  const wrong = new Set(store.struckOut(block.workspaceId).map(({ subject, statement }) => keyOf(subject, statement)));
  const lines = block.value.split('\n').filter((line) => !wrong.has(keyOf(section, line)));
  return { ...block, value: lines.join('\n') };
};
