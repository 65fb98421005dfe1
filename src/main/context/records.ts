/** New records, with what most of their fields start from. */
import { CONTEXT_PROVENANCE_WEIGHT, type ContextEpisode } from '@halvek/shared/domain/contextEngine/knowledge';
import type { NewFact } from './store/contract.ts';

type Given<T, K extends keyof T> = Pick<T, K> & Partial<T>;

/** A valid fact of the whole workspace, as trusted as its source. */
export const newFact = (
  fact: Given<NewFact, 'workspaceId' | 'kind' | 'subject' | 'statement' | 'source' | 'validFrom'>,
): NewFact => ({
  missionId: null,
  tags: [],
  sourceRef: null,
  paneId: null,
  confidence: CONTEXT_PROVENANCE_WEIGHT[fact.source],
  pinned: false,
  invalidAt: null,
  supersededBy: null,
  files: [],
  ...fact,
});

type Episode = Omit<ContextEpisode, 'id' | 'updatedAt'>;

/** An open episode: of the card, or without one of the mission. */
export const newEpisode = (
  episode: Given<Episode, 'workspaceId' | 'missionId' | 'cardId' | 'title' | 'startedAt'>,
): Episode => ({
  kind: episode.cardId === null ? 'mission' : 'card',
  taskId: null,
  description: '',
  columnRole: null,
  assigneePaneId: null,
  adapter: null,
  model: null,
  outcome: 'open',
  qaRoundTrips: 0,
  blockedCount: 0,
  filesTouched: [],
  costUsd: 0,
  requests: 0,
  contextPeak: 0,
  finishedAt: null,
  lastReport: null,
  summary: null,
  ...episode,
});
