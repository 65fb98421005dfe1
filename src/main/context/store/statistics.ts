import { statSync } from 'node:fs';
import type { ContextEpisode } from '@halvek/shared/domain/contextEngine/knowledge';
import type { ContextEngineStats } from '@halvek/shared/domain/contextEngine/status';
import { mean, median, share } from '../figures.ts';
import { columnsOf, type Connection, where } from './connection.ts';
import { type ContextStore, type CorpusSize, EMPTY_STATS, EMPTY_STATUS } from './contract.ts';

type Card = Pick<ContextEpisode, 'outcome' | 'qaRoundTrips' | 'costUsd' | 'requests' | 'contextPeak'>;
type Scope = Parameters<ContextStore['stats']>[0];

const within = ({ workspaceId, missionId }: Scope, kind?: string) =>
  where({ 'workspace_id = ?': workspaceId, 'mission_id = ?': missionId, 'kind = ?': kind });

const isDone = ({ outcome }: Card) => outcome === 'done';
const reworkRate = (cards: Card[]) => {
  const done = cards.filter(isDone);
  return share(done.filter(({ qaRoundTrips }) => qaRoundTrips > 0).length, done.length);
};

/** The size of the database's main file, without its journal. */
export const bytesOf = (file: Connection): number => {
  try {
    return statSync(file.path ?? '').size;
  } catch {
    return file.read(
      0,
      () => file.value('SELECT page_count * page_size FROM pragma_page_count, pragma_page_size') ?? 0,
    );
  }
};

export const statisticsStore = (file: Connection) => {
  const count = (table: string, { sql, values } = where({})) =>
    file.value(`SELECT count(*) FROM ${table} ${sql}`, ...values) ?? 0;
  const cardsOf = (scope: Scope) => {
    const { sql, values } = within(scope, 'card');
    const columns = columnsOf('outcome qaRoundTrips costUsd requests contextPeak');
    return file.all<Card>(`SELECT ${columns} FROM ctx_episodes ${sql}`, ...values);
  };
  const corpus = (workspaceId?: string, upTo = -1): CorpusSize =>
    file.read({ facts: 0, episodes: 0 }, () => {
      const countUpTo = (table: string, validOnly: boolean) => {
        const { sql, values } = where({ 'workspace_id = ?': workspaceId, 'invalid_at IS NULL': validOnly });
        return file.value(`SELECT count(*) FROM (SELECT 1 FROM ${table} ${sql} LIMIT ?)`, ...values, upTo) ?? 0;
      };
      return { facts: countUpTo('ctx_facts', true), episodes: countUpTo('ctx_episodes', false) };
    });

  const stats = (scope: Scope): Omit<ContextEngineStats, 'missionId'> => {
    const { sql, values } = within(scope);
    const [briefings] = file.all<ContextEngineStats['briefings']>(
      `SELECT count(*) AS count, IFNULL(avg(tokens_estimate), 0) AS avgTokens,
       avg(measured_context_tokens) AS avgMeasuredContextTokens FROM ctx_briefings ${sql}`,
      ...values,
    );
    const cards = cardsOf(scope);
    const finished = cards.filter(({ outcome }) => outcome !== 'open');
    const searched = within(scope, 'search');
    const searches = count('ctx_events', searched);
    const hits = count('ctx_events', { ...searched, sql: `${searched.sql} AND hits > 0` });
    return {
      briefings: briefings!,
      episodes: {
        count: cards.length,
        doneRate: share(cards.filter(isDone).length, finished.length),
        reworkRate: reworkRate(cards),
        medianUsd: median(finished.map(({ costUsd }) => costUsd)),
        medianRequests: median(finished.map(({ requests }) => requests)),
      },
      search: { count: searches, hitRate: share(hits, searches), misses: searches - hits },
      recycles: { count: count('ctx_recycles', within({ missionId: scope.missionId })) }, // they have no workspace
    };
  };

  return {
    status() {
      const base = { ...EMPTY_STATUS, degraded: file.reason !== null, error: file.reason, dbPath: file.path };
      return file.read(base, () => ({
        ...base,
        dbBytes: bytesOf(file),
        counts: {
          blocks: count('ctx_blocks'),
          facts: count('ctx_facts'),
          episodes: count('ctx_episodes'),
          artifacts: count('ctx_artifacts'),
          briefings: count('ctx_briefings'),
          recycles: count('ctx_recycles'),
        },
        lastIngestAt: file.value("SELECT max(at) FROM ctx_events WHERE kind = 'ingest'"),
      }));
    },

    stats: (scope: Scope): ContextEngineStats => ({
      ...file.read(EMPTY_STATS, () => stats(scope)),
      missionId: scope.missionId || null,
    }),

    compare: ({ workspaceId, limit }: Parameters<ContextStore['compare']>[0]) =>
      file.read([], () => {
        const { sql, values } = within({ workspaceId }, 'mission');
        return file
          .all<{ missionId: string; name: string; usd: number; requests: number }>(
            `SELECT mission_id AS missionId, title AS name, cost_usd AS usd, requests FROM ctx_episodes ${sql}
             ORDER BY started_at DESC LIMIT ?`,
            ...values,
            limit,
          )
          .map((mission) => {
            const cards = cardsOf(mission);
            return {
              ...mission,
              engineOn: true, // or it would not be here
              avgContext: mean(cards.map(({ contextPeak }) => contextPeak).filter((peak) => peak > 0)),
              reworkRate: reworkRate(cards),
              briefings: count('ctx_briefings', within(mission)),
            };
          });
      }),

    corpusSize: (workspaceId: string, upTo?: number) => corpus(workspaceId, upTo),
    corpusTotals: () => corpus(),
  };
};
