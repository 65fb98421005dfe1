/** Which facts an executor should know before it begins with a task, the most important first. */
import type { ContextFact, ContextFactKind } from '@halvek/shared/domain/contextEngine/knowledge';
import { EVOLUTION_NOTE } from '../../project/memory/format.ts';
import { CURATED } from '../search/score.ts';
import { stalePaths } from '../search/subjects.ts';
import type { ContextStoreRead } from '../store/contract.ts';
import type { Concern } from './concern.ts';

/** A fact about other files has to share this much with the task's text. */
const ALIKE = 0.16;
/** Where the card names files, the facts about these come along, and most others only mislead. */
const ALIKE_BESIDE_NAMED = 0.2;
/** What is far behind the best is chance. */
const NEAR_THE_BEST = 0.6;
const MOST_ALIKE = 3;
const MOST_OF_FILES = 100;
const MOST_GENERAL = 50;

export interface FactSection {
  kinds: ContextFactKind[];
  /** Of the project's memory file. */
  section?: string;
}

/** An agent hears of its own versions with its profile. Here such notes would take the place of what its work needs. */
const isOfWork = ({ statement, pinned }: ContextFact): boolean => pinned || !statement.startsWith(EVOLUTION_NOTE);

/** It says today what that file says today. */
const isOfMemoryFile = ({ kind }: ContextFact): boolean => kind === 'memory_item';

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
    ? find({}, 1000, ['memory_item']).filter((fact) => fact.sourceRef === `memory:${section}` && isOfWork(fact))
    : [];
  const paths = named.length > 0 ? named : [...likely.keys()];
  const open = alike.filter(
    ({ fact: { kind, missionId, invalidAt } }) =>
      kinds.includes(kind) && invalidAt === null && [null, scope.missionId].includes(missionId),
  );
  const least = Math.max(named.length > 0 ? ALIKE_BESIDE_NAMED : ALIKE, NEAR_THE_BEST * (open[0]?.likeness ?? 0));
  const ofText = open.slice(0, MOST_ALIKE).flatMap(({ fact, likeness }) => (likeness >= least ? [fact] : []));
  const found = [
    ...ofSection,
    ...(paths.length > 0 ? find({ paths }, MOST_OF_FILES) : []),
    ...ofText,
    ...find({ ofNoFile: true }, MOST_GENERAL),
  ];

  const likenessOf = new Map(alike.map((one) => [one.fact.id, one.likeness]));
  const weigh = (fact: ContextFact) => {
    const { id, source, pinned, files } = fact;
    const ofFiles = Math.max(0, ...files.map(({ path }) => (named.includes(path) ? 2 : (likely.get(path) ?? 0))));
    const doubt = isOfMemoryFile(fact) || stalePaths(fact).length === 0 ? 0 : 0.5;
    return Number(pinned) + ofFiles + (likenessOf.get(id) ?? 0) + (CURATED.includes(source) ? 0.1 : 0) - doubt;
  };
  return [...new Map(found.map((fact) => [fact.id, fact])).values()]
    .map((fact) => ({ fact, weight: weigh(fact) }))
    .sort((a, b) => b.weight - a.weight || b.fact.updatedAt - a.fact.updatedAt)
    .map(({ fact }) => fact);
};
