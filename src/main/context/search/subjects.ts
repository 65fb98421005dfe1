/** The four kinds of record in the one shape that a search ranks. */
import type {
  ContextBlock,
  ContextEpisode,
  ContextFact,
  ContextProvenance,
} from '@halvek/shared/domain/contextEngine/knowledge';
import type { ContextHit, ContextHitKind } from '@halvek/shared/domain/contextEngine/search';
import { cutText } from '@halvek/shared/values';
import type { ContextArtifactView, ContextStoreRead } from '../store/contract.ts';
import { withoutStruckOut } from '../struckOut.ts';

export interface Subject extends Omit<ContextHit, 'score' | 'why'> {
  workspaceId: string;
  source: ContextProvenance;
  confidence: number;
  tags: string[];
  /** What the index has of it, besides tags and paths. */
  searchable: string[];
  /** What it is, as reasons for its rank. */
  reasons: string[];
  /** The card that it tells of, with its mission. */
  card: string | null;
  /** It only repeats what the card's own record says. */
  repeatsCard: boolean;
  /** Its card is still open. */
  isUnfinished: boolean;
}

const PLAIN = { stale: false, confidence: 1, tags: [], repeatsCard: false, isUnfinished: false };
const cardKey = (missionId: string | null, cardId: string | null) => cardId && `${missionId}:${cardId}`;
const shortId = (id: string) => id.slice(0, 8);

export const stalePaths = ({ files }: ContextFact): string[] =>
  files.filter(({ stale }) => stale).map(({ path }) => path);

export const factSubject = (fact: ContextFact): Subject => {
  const changed = stalePaths(fact);
  return {
    ...fact,
    kind: 'fact',
    title: fact.subject,
    text: fact.statement,
    stale: changed.length > 0,
    paths: fact.files.map(({ path }) => path),
    isUnfinished: false,
    card: fact.kind === 'outcome' && fact.source === 'report' ? cardKey(fact.missionId, fact.subject) : null,
    repeatsCard: fact.kind === 'outcome' && fact.source === 'report',
    searchable: [fact.subject, fact.statement],
    reasons: [
      `${fact.kind} from ${fact.source}${fact.pinned ? ', pinned' : ''}`,
      ...(changed.length > 0 ? [`stale: ${changed.join(', ')} changed since`] : []),
    ],
  };
};

/** What it has written comes first: of many files, only the first are told. */
export const pathsOf = ({ filesTouched }: ContextEpisode): string[] =>
  filesTouched.toSorted((a, b) => Number(a.mode === 'read') - Number(b.mode === 'read')).map(({ path }) => path);

export const episodeSubject = (episode: ContextEpisode): Subject => {
  const { cardId, missionId, title, description, summary, qaRoundTrips, blockedCount } = episode;
  const [owner, ownerId] = cardId ? ['card', cardId] : ['mission', missionId];
  const details = [
    episode.outcome,
    qaRoundTrips > 0 && `failed QA ×${qaRoundTrips}`,
    blockedCount > 0 && `blocked ×${blockedCount}`,
  ].filter(Boolean);
  return {
    ...episode,
    ...PLAIN,
    kind: 'episode',
    card: cardKey(missionId, cardId),
    isUnfinished: episode.outcome === 'open',
    text: summary || episode.lastReport || description || title,
    source: 'report',
    sourceRef: `${owner}:${ownerId}`,
    paths: pathsOf(episode),
    searchable: [title, description, summary ?? ''],
    reasons: [`from ${owner} ${shortId(ownerId)} (${details.join(', ')})`],
  };
};

export const artifactSubject = (artifact: ContextArtifactView): Subject => ({
  ...artifact,
  ...PLAIN,
  kind: 'artifact',
  card: cardKey(artifact.missionId, artifact.cardId),
  repeatsCard: artifact.kind === 'report',
  text: artifact.body,
  missionId: artifact.missionId || null,
  sourceRef: artifact.cardId ? `card:${artifact.cardId}` : `artifact:${artifact.id}`,
  updatedAt: artifact.createdAt,
  searchable: [artifact.title, artifact.body.slice(0, 20_000)],
  reasons: [`${artifact.kind} artifact${artifact.cardId ? ` of card ${shortId(artifact.cardId)}` : ''}`],
});

export const blockSubject = (block: ContextBlock): Subject => ({
  ...block,
  ...PLAIN,
  kind: 'block',
  card: null,
  title: block.label,
  text: block.value,
  sourceRef: null,
  paths: [],
  searchable: [block.label, block.value],
  reasons: [`block ${block.label}`],
});

/** Of other missions, one reads what their cards have left, once these ended. All else stays in its mission. */
export const isOpenTo = (missionId: string | undefined, { kind, missionId: owner, isUnfinished }: Subject): boolean => {
  if (!missionId || !owner) return true;
  if (kind === 'episode') return !isUnfinished; // an open card has only what it was asked
  return owner === missionId || (kind === 'artifact' && !isUnfinished);
};

/** null for one that is gone, or no longer true. */
export const readSubject = (store: ContextStoreRead, kind: ContextHitKind, id: string): Subject | null => {
  const as = <T>(record: T | null, subjectOf: (record: T) => Subject) => record && subjectOf(record);
  if (kind === 'episode') return as(store.getEpisode(id), episodeSubject);
  if (kind === 'artifact') {
    return as(store.getArtifact(id), (artifact) => {
      const { missionId, cardId } = artifact;
      const isUnfinished = cardId !== null && store.getEpisodeByCard(missionId, cardId)?.outcome === 'open';
      return { ...artifactSubject(artifact), isUnfinished };
    });
  }
  if (kind === 'block') {
    const block = as(store.getBlockById(id), (stored) => blockSubject(withoutStruckOut(store, stored)));
    return block?.text.trim() ? block : null;
  }
  const fact = store.getFact(id);
  return fact?.invalidAt === null ? factSubject(fact) : null;
};

/** A card may have touched a thousand files: whoever is told of it needs none of the rest. */
export const MOST_PATHS = 20;

type Ranking = Pick<ContextHit, 'score' | 'why'> & { maxChars: number };

export const hitFrom = (subject: Subject, { score, why, maxChars }: Ranking): ContextHit => {
  const { id, kind, title, stale, sourceRef, missionId, updatedAt } = subject;
  const paths = subject.paths.slice(0, MOST_PATHS);
  const whole = subject.text.trim();
  const text = whole.length > maxChars ? `${cutText(whole, maxChars - 1).trimEnd()}…` : whole;
  return { id, kind, title, text, score, why, stale, sourceRef, missionId, paths, updatedAt };
};

export const hitFromFact = (fact: ContextFact, ranking: Ranking): ContextHit => hitFrom(factSubject(fact), ranking);
