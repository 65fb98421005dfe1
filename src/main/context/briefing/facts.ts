/** Which facts an executor should know before it begins with a task, the most important first. */
import type { ContextFact, ContextFactKind } from '@halvek/shared/domain/contextEngine/knowledge';
import { CURATED } from '../search/score.ts';
import type { ContextStoreRead } from '../store/contract.ts';
import type { Concern } from './concern.ts';

/** A fact about other files has to share this much with the task's text. */
const ALIKE = 0.14;
const MOST_ALIKE = 3;
const MOST_OF_FILES = 100;
const MOST_GENERAL = 50;

export interface FactSection {
  kinds: ContextFactKind[];
  /** Of the project's memory file. */
  section?: string;
}

export const isOfMemoryFile = ({ kind }: ContextFact): boolean => kind === 'memory_item';

export const factsFor = (
  store: ContextStoreRead,
  scope: { workspaceId: string; missionId: string },
  { named, likely, facts: alike }: Concern,
  { kinds, section }: FactSection,
): ContextFact[] => {
  // One kind at a time, as the store has an index for that: all at once took seven times as long over 100,000 facts.
  const find = (filter: object, limit: number, wanted = kinds) =>
    wanted.flatMap((kind) => store.findFacts({ ...scope, kind, pinnedFirst: true, ...filter, limit }));
  const ofSection = section
    ? find({}, 1000, ['memory_item']).filter(({ sourceRef }) => sourceRef === `memory:${section}`)
    : [];
  const paths = [...named, ...likely.keys()];
  const ofText = [...alike]
    .filter(([, likeness]) => likeness >= ALIKE)
    .slice(0, MOST_ALIKE)
    .flatMap(([id]) => store.getFact(id) ?? [])
    .filter(({ kind, invalidAt, missionId }) => {
      return kinds.includes(kind) && invalidAt === null && [null, scope.missionId].includes(missionId);
    });
  const found = [
    ...ofSection,
    ...(paths.length > 0 ? find({ paths }, MOST_OF_FILES) : []),
    ...ofText,
    ...find({ ofNoFile: true }, MOST_GENERAL),
  ];

  const weigh = ({ id, source, pinned, files }: ContextFact) => {
    const ofFiles = Math.max(0, ...files.map(({ path }) => (named.includes(path) ? 2 : (likely.get(path) ?? 0))));
    return Number(pinned) + ofFiles + (alike.get(id) ?? 0) + (CURATED.includes(source) ? 0.1 : 0);
  };
  return [...new Map(found.map((fact) => [fact.id, fact])).values()]
    .map((fact) => ({ fact, weight: weigh(fact) }))
    .sort((a, b) => b.weight - a.weight || b.fact.updatedAt - a.fact.updatedAt)
    .map(({ fact }) => fact);
};
