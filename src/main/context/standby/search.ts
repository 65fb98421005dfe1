import type { ContextHit, ContextQuery } from '@halvek/shared/domain/contextEngine/search';
import { cutText } from '@halvek/shared/values';
import {
  artifactSubject,
  blockSubject,
  episodeSubject,
  factSubject,
  hitFrom,
  type Subject,
} from '../search/subjects.ts';
import { artifactView, type InMemoryContextStore } from './memoryStore.ts';

/** All that holds the text, unranked. Here a fact is stale when it was superseded. */
export const substringSearch = (store: InMemoryContextStore, query: ContextQuery): ContextHit[] => {
  const { workspaceId, missionId, kinds, includeStale, limit, maxCharsPerHit } = query;
  const everything = { workspaceId, missionId, limit: Infinity };
  const subjects: Subject[] = [
    ...store
      .findFacts({ ...everything, includeInvalid: true })
      .map((fact) => ({ ...factSubject(fact), stale: fact.invalidAt !== null })),
    ...store.listEpisodes(everything).map((episode) => ({
      ...episodeSubject(episode),
      text: [episode.description, episode.summary, episode.lastReport].join(' '),
      sourceRef: episode.cardId && `card:${episode.cardId}`,
    })),
    ...store.records.artifacts
      .filter((artifact) => !missionId || artifact.missionId === missionId)
      .map((artifact) => ({ ...artifactSubject(artifactView(artifact)), sourceRef: null, paths: [] })),
    ...store.records.blocks.filter((block) => block.workspaceId === workspaceId).map(blockSubject),
  ];
  const needle = query.text.toLowerCase();
  return subjects
    .filter(({ kind, stale }) => (!kinds || kinds.includes(kind)) && (includeStale || !stale))
    .filter(({ title, text }) => [title, text].some((part) => part.toLowerCase().includes(needle)))
    .slice(0, limit)
    .map((subject) => ({
      ...hitFrom(subject, { score: 1, why: ['substring match'], maxChars: maxCharsPerHit }),
      text: cutText(subject.text, maxCharsPerHit),
    }));
};
