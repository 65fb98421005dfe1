/** The project memory file: Markdown that people may edit by hand. */
import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { cutText } from '@halvek/shared/values';

export const MEMORY_PATH = '.evu/memory/PROJECT.md';
/** Agents write some kilobytes, and read all that is archived at the start of each mission. */
export const MAX_FILE_BYTES = 512 * 1024;
export const MAX_LINES = 10_000;
export const MEMORY_SECTIONS = ['Stack', 'Architecture', 'Conventions', 'Decisions', 'Pitfalls', 'Glossary'] as const;
type MemorySection = (typeof MEMORY_SECTIONS)[number];

export const ARCHIVED_HEADING = '### Archived';
export const UPDATED_AT = /^_Updated at (.*)_[^\S\n]*$/m;
/** Begins the lines in which agent evolution notes what became of a version. */
export const EVOLUTION_NOTE = '[evolution]';
/** Headings of an older layout. */
const LEGACY_SECTIONS = new Map<string, MemorySection>([
  ['Arquitetura', 'Architecture'],
  ['Convenções', 'Conventions'],
  ['Decisões', 'Decisions'],
  ['Armadilhas', 'Pitfalls'],
  ['Glossário', 'Glossary'],
]);

/** A cloned project may hold anything: to read millions of short lines, the app would stand still for seconds. */
export const isTooLarge = (text: string): boolean =>
  Buffer.byteLength(text) > MAX_FILE_BYTES || text.split('\n', MAX_LINES + 1).length > MAX_LINES;

/** The lines of a section, with their markers: recent ones, which are pruned, and archived ones, which never are. */
type SectionLines = { recent: string[]; archived: string[] };
/** In the order in which the file names them. */
export type Sections = Map<string, SectionLines>;

/** What the lines of a file are, but for blank ones and those that belong to no section. */
export type Line = { at: number; text: string; section: string } & (
  | { is: 'heading' | 'archivedHeading' }
  | { is: 'item'; tier: keyof SectionLines }
);

export const readLines = (text: string): Line[] => {
  let section: string | undefined;
  let tier: keyof SectionLines = 'recent';
  return text.split('\n').flatMap((line, at): Line[] => {
    const heading = /^##\s+(\S.*)/.exec(line)?.[1]?.trimEnd();
    if (heading) {
      section = LEGACY_SECTIONS.get(heading) ?? heading;
      tier = 'recent';
      return [{ at, text: line, section, is: 'heading' }];
    }
    if (section === undefined || !line.trim() || UPDATED_AT.test(line)) return [];
    if (line.trim() === ARCHIVED_HEADING) {
      tier = 'archived';
      return [{ at, text: line, section, is: 'archivedHeading' }];
    }
    return [{ at, text: line.trimEnd(), section, is: 'item', tier }];
  });
};

export const parseSections = (text: string): Sections => {
  const sections: Sections = new Map();
  for (const line of readLines(text)) {
    const section = sectionOf(sections, line.section);
    if (line.is === 'item') section[line.tier].push(line.text);
  }
  return sections;
};

/** The section of that name, made at the end when there is none. */
export const sectionOf = (sections: Sections, name: string): SectionLines => {
  const section = sections.get(name) ?? { recent: [], archived: [] };
  sections.set(name, section);
  return section;
};

/** What the maestro is told at the start of each mission: the beginning of the recent lines, all archived ones. */
export const summarizeSections = (sections: Sections, maxCharsPerSection: number): string =>
  MEMORY_SECTIONS.flatMap((name) => {
    const { recent, archived } = sections.get(name) ?? { recent: [], archived: [] };
    if (recent.length + archived.length === 0) return [];
    const text = recent.join('\n');
    const start = text.length > maxCharsPerSection ? `${cutText(text, maxCharsPerSection)}…` : text;
    const facts = archived.length > 0 ? [ARCHIVED_HEADING, ...archived] : [];
    return [[`## ${name}`, ...(start ? [start] : []), ...facts].join('\n')];
  }).join('\n\n');

/** Two where an agent has quoted a line that a person began with "*". */
const MARKER = /^(?:[-*]\s+)+/;

export const toTree = (raw: string): ProjectMemoryTree => ({
  updatedAt: UPDATED_AT.exec(raw)?.[1]?.trim() ?? null,
  sections: [...parseSections(raw)].map(([name, { recent, archived }]) => ({
    name,
    items: recent.map((line) => line.replace(MARKER, '')),
    archived: archived.map((line) => line.replace(MARKER, '')),
  })),
  raw,
});

/** One line for each line of the content, with the marker of a list. */
export const toItems = (content: string): string[] =>
  content
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .map((line) => (line.startsWith('- ') ? line : `- ${line}`));

/** Agents write one line for each fact. All else, such as a paragraph, a person has written. */
export const isListItem = (line: string): boolean => /^\s*[-*]\s/.test(line);

/** Two lines with the same key say the same. */
export const factKey = (line: string): string => line.trim().replace(MARKER, '').trim();
