/** The project memory file: Markdown that people may edit by hand. */
import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { cutText } from '@halvek/shared/values';

export const MEMORY_PATH = '.evu/memory/PROJECT.md';
export const MEMORY_SECTIONS = ['Stack', 'Architecture', 'Conventions', 'Decisions', 'Pitfalls', 'Glossary'] as const;
type MemorySection = (typeof MEMORY_SECTIONS)[number];

const ARCHIVED_HEADING = '### Archived';
/** Headings of an older layout. */
const LEGACY_SECTIONS = new Map<string, MemorySection>([
  ['Arquitetura', 'Architecture'],
  ['Convenções', 'Conventions'],
  ['Decisões', 'Decisions'],
  ['Armadilhas', 'Pitfalls'],
  ['Glossário', 'Glossary'],
]);

/** The lines of a section, with their markers: recent ones, which are pruned, and archived ones, which never are. */
type SectionLines = { recent: string[]; archived: string[] };
/** In the order in which the file names them. */
export type Sections = Map<string, SectionLines>;

export const parseSections = (text: string): Sections => {
  const sections: Sections = new Map();
  let lines: string[] | undefined;
  let section: SectionLines | undefined;
  for (const line of text.split('\n')) {
    const heading = /^##\s+(.*\S)/.exec(line)?.[1];
    if (heading) {
      section = sectionOf(sections, LEGACY_SECTIONS.get(heading) ?? heading);
      lines = section.recent;
    } else if (line.trim() === ARCHIVED_HEADING) {
      lines = section?.archived;
    } else if (line.trim()) {
      lines?.push(line.trimEnd());
    }
  }
  return sections;
};

/** The section of that name, made at the end when there is none. */
export const sectionOf = (sections: Sections, name: string): SectionLines => {
  const section = sections.get(name) ?? { recent: [], archived: [] };
  sections.set(name, section);
  return section;
};

export const renderSections = (sections: Sections, now: Date): string => {
  const names = new Set([...MEMORY_SECTIONS, ...sections.keys()]);
  const blocks = [...names].flatMap((name) => {
    const { recent, archived } = sections.get(name) ?? { recent: [], archived: [] };
    if (recent.length + archived.length === 0) return [];
    return [`## ${name}`, ...recent, ...(archived.length > 0 ? ['', ARCHIVED_HEADING, ...archived] : []), ''];
  });
  const text = ['# Project memory', '', `_Updated at ${now.toISOString()}_`, '', ...blocks].join('\n');
  return `${text.replace(/\n{3,}/g, '\n\n').trimEnd()}\n`;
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
  updatedAt: /^_Updated at (.*)_[^\S\n]*$/m.exec(raw)?.[1]?.trim() ?? null,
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

/** Two lines with the same key say the same. */
export const factKey = (line: string): string => line.trim().replace(MARKER, '').trim();
