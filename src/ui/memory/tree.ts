/** A project's memory as the screens read it. */
import type { ProjectMemoryCommit, ProjectMemorySection, ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { own } from '@halvek/shared/values';
import { type Lookup, textOr } from '../texts.ts';

export const TIERS = ['recent', 'archived'] as const;
export type Tier = (typeof TIERS)[number];

export const TIER_TEXT = {
  recent: { name: 'memory.tierRecent', hint: 'memory.tierRecentHint' },
  archived: { name: 'memory.tierArchived', hint: 'memory.tierArchivedHint' },
} as const;

export interface FactSelection {
  section: string;
  tier: Tier;
  index: number;
}

export const tierItems = (section: ProjectMemorySection, tier: Tier): string[] =>
  tier === 'recent' ? section.items : section.archived;

export const factCount = ({ sections }: Pick<ProjectMemoryTree, 'sections'>): number =>
  sections.reduce((count, { items, archived }) => count + items.length + archived.length, 0);

export const isSelected = (selection: FactSelection | null, section: string, leaf: Omit<FactSelection, 'section'>) =>
  selection?.section === section && selection.tier === leaf.tier && selection.index === leaf.index;

/** null when the tree has no such fact. */
export const resolveFact = (tree: ProjectMemoryTree | null, selection: FactSelection | null) => {
  const section = tree?.sections.find(({ name }) => name === selection?.section);
  if (!section || !selection) return null;
  const facts = tierItems(section, selection.tier);
  const text = facts[selection.index];
  return text === undefined ? null : { ...selection, text, total: facts.length };
};

const SECTION_COLOR: Readonly<Record<string, string>> = {
  Architecture: 'var(--color-agent-codex)',
  Conventions: 'var(--color-agent-gemini)',
  Decisions: 'var(--color-warn)',
  Pitfalls: 'var(--color-agent-claude)',
  Glossary: 'var(--color-muted)',
};
export const colorOf = (section: string): string => own(SECTION_COLOR, section) ?? 'var(--accent)';

export const sectionLabel = (t: Lookup, section: string): string => textOr(t, `memory.sections.${section}`, section);

/** "1 section · 12 facts" */
export const sizeText = (t: Lookup, sections: number, facts: number): string =>
  t('memory.stats', {
    sections: t('memory.sectionCount', { count: sections }),
    facts: t('memory.factCount', { count: facts }),
  });

/** The oldest first; none where git cannot tell. Not by date: commits of one second keep git's order. */
export const loadHistory = (workspaceId: string): Promise<ProjectMemoryCommit[]> =>
  evu.projectMemory.history(workspaceId).then(
    (commits) => commits.toReversed(),
    () => [],
  );
