/** A store without a file. Lists keep the order of their coming, text is found as a substring, and nothing ever fails. */
import type { Briefing } from '@halvek/shared/domain/contextEngine/briefing';
import type {
  ContextArtifact,
  ContextBlock,
  ContextEpisode,
  ContextEvent,
  ContextFact,
  ContextFileEdge,
  ContextRecycle,
} from '@halvek/shared/domain/contextEngine/knowledge';
import { definedOnly } from '@halvek/shared/values';
import { emptyHistogram, mean, share, withScores } from '../figures.ts';
import { newEpisode } from '../records.ts';
import {
  type ContextArtifactView,
  type ContextRetrievalRollup,
  type ContextStore,
  EMPTY_STATS,
  EMPTY_STATUS,
} from '../store/contract.ts';

const noRecords = () => ({
  blocks: [] as ContextBlock[],
  facts: [] as ContextFact[],
  episodes: [] as ContextEpisode[],
  artifacts: [] as ContextArtifact[],
  edges: [] as ContextFileEdge[],
  briefings: [] as Briefing[],
  recycles: [] as ContextRecycle[],
  events: [] as ContextEvent[],
  pilotChars: new Map<string, number>(),
  retrieval: new Map<string, ContextRetrievalRollup>(),
  lastId: 0,
});

/** The rows whose fields equal the wanted ones; an empty one narrows nothing. */
const having = <T>(rows: T[], wanted: { [K in keyof T]?: T[K] | null | undefined }) =>
  rows.filter((row) => Object.entries(wanted).every(([field, value]) => !value || row[field as keyof T] === value));
const byId = <T extends { id: string }>(rows: T[], id: string | undefined) => rows.find((row) => row.id === id) ?? null;
const touches = (files: { path: string }[], paths: readonly string[] = []) =>
  paths.length === 0 || files.some(({ path }) => paths.includes(path));
const append = <T>(rows: T[], row: T) => rows[rows.push(row) - 1]!;

export const artifactView = ({ path, ...artifact }: ContextArtifact): ContextArtifactView => ({
  ...artifact,
  paths: path === null ? [] : [path],
});

/** It hands out the records that it holds, not copies. */
export type InMemoryContextStore = ContextStore & { readonly records: ReturnType<typeof noRecords> };

export const createMemoryStore = (now: () => number): InMemoryContextStore => {
  const records = noRecords();
  const newId = (prefix: string) => `${prefix}_${++records.lastId}`;
  const change = <T extends object>(record: T | null, fields: Partial<T>) => record && Object.assign(record, fields);
  const briefingsOf = (missionId?: string | null) =>
    records.briefings.filter(({ request }) => !missionId || request.missionId === missionId);

  const store: InMemoryContextStore = {
    records,

    status: () => ({
      ...EMPTY_STATUS,
      dbPath: ':memory:',
      counts: {
        blocks: records.blocks.length,
        facts: records.facts.length,
        episodes: records.episodes.length,
        artifacts: records.artifacts.length,
        briefings: records.briefings.length,
        recycles: records.recycles.length,
      },
      lastIngestAt: records.events.at(-1)?.at ?? null,
    }),

    getBlocks: (workspaceId, missionId) =>
      having(records.blocks, { workspaceId }).filter((block) => [missionId, null].includes(block.missionId)),
    getBlock: (workspaceId, missionId, label) => having(store.getBlocks(workspaceId, missionId), { label })[0] ?? null,
    getBlockById: (id) => byId(records.blocks, id),
    upsertBlock(block) {
      const written = { ...block, id: block.id ?? newId('blk'), updatedAt: now() };
      return change(byId(records.blocks, block.id), written) ?? append(records.blocks, written);
    },

    listFacts({ workspaceId, missionId, kind, includeInvalid, paths, staleOnly, pinnedFirst, limit, offset = 0 }) {
      const all = having(records.facts, { workspaceId, kind })
        .filter((fact) => !missionId || [missionId, null].includes(fact.missionId))
        .filter(({ invalidAt, files }) => (includeInvalid || invalidAt === null) && touches(files, paths))
        .filter(({ files }) => !staleOnly || files.some(({ stale }) => stale))
        .sort((a, b) => (pinnedFirst ? Number(b.pinned) - Number(a.pinned) : 0));
      return { facts: all.slice(offset, offset + limit), total: all.length };
    },
    findFacts: (filter) => store.listFacts(filter).facts,
    struckOut: () => [],
    getFact: (id) => byId(records.facts, id),
    insertFact({ id = newId('fact'), files, ...fact }) {
      const at = now();
      const refs = files.map(({ stale = false, ...file }) => ({ ...file, stale }));
      return append(records.facts, { ...fact, id, files: refs, createdAt: at, updatedAt: at });
    },
    supersedeFact: (oldId, supersededBy, at) =>
      void change(store.getFact(oldId), { invalidAt: at, supersededBy, updatedAt: at }),
    updateFact: (id, patch) => change(store.getFact(id), { ...definedOnly(patch), updatedAt: now() }),

    listEpisodes: ({ paths, limit, endedCards, ...wanted }) =>
      having(records.episodes, wanted)
        .filter(({ kind, outcome }) => !endedCards || (kind === 'card' && outcome !== 'open'))
        .filter(({ filesTouched }) => touches(filesTouched, paths))
        .slice(0, limit),
    getEpisode: (id) => byId(records.episodes, id),
    getEpisodeByCard: (missionId, cardId) => having(records.episodes, { missionId, cardId, kind: 'card' })[0] ?? null,
    upsertEpisode({ id, ...episode }) {
      const { missionId, cardId, kind } = episode;
      const sameKey = kind === 'card' && !cardId ? [] : having(records.episodes, { missionId, cardId, kind });
      const fields = { ...definedOnly(episode), updatedAt: now() };
      return (
        change(id ? store.getEpisode(id) : (sameKey[0] ?? null), fields) ??
        append(records.episodes, {
          ...newEpisode({
            workspaceId: episode.workspaceId,
            missionId,
            cardId,
            title: episode.title,
            startedAt: episode.startedAt,
          }),
          ...fields,
          id: id ?? newId('episode'),
        })
      );
    },
    addEpisodeFiles(episodeId, files) {
      const episode = store.getEpisode(episodeId);
      const byPath = new Map([...(episode?.filesTouched ?? []), ...files].map((file) => [file.path, file]));
      change(episode, { filesTouched: [...byPath.values()], updatedAt: now() });
    },

    listArtifacts: ({ limit, ...wanted }) =>
      having(records.artifacts, wanted)
        .slice(0, limit)
        .map(({ id, title, body, kind, cardId, createdAt }) => ({ id, title, body, kind, cardId, createdAt })),
    getArtifact(id) {
      const artifact = byId(records.artifacts, id);
      return artifact && artifactView(artifact);
    },
    insertArtifact: ({ id = newId('artifact'), ...artifact }) =>
      append(records.artifacts, { ...artifact, id, createdAt: now() }).id,

    upsertWorkspace() {},
    async replaceFileGraph(workspaceId, _head, _files, edges) {
      const others = records.edges.filter((edge) => edge.workspaceId !== workspaceId);
      records.edges = [...others, ...edges.map((edge) => ({ ...edge, workspaceId }))];
    },
    neighbours: (workspaceId, paths, limit) =>
      having(records.edges, { workspaceId })
        .filter(({ src }) => paths.includes(src))
        .slice(0, limit)
        .map(({ dst, kind, weight }) => ({ path: dst, kind, weight })),
    closeNeighbours: (...asked) => store.neighbours(...asked),
    filesNamed: () => [],
    fileHashes: (_workspaceId, paths) => new Map(paths.map((path) => [path, null])),

    countTerms: () => ({ records: 0, holding: new Map() }),
    ftsQuery(table, match, workspaceId, limit) {
      const texts = {
        facts: records.facts.map((row) => ({ ...row, text: `${row.subject} ${row.statement}` })),
        episodes: records.episodes.map((row) => ({ ...row, text: `${row.title} ${row.description}` })),
        artifacts: records.artifacts.map((row) => ({ ...row, text: `${row.title} ${row.body}` })),
        blocks: records.blocks.map((row) => ({ ...row, text: `${row.label} ${row.value}` })),
      };
      return texts[table]
        .filter((row) => row.workspaceId === workspaceId && row.text.toLowerCase().includes(match.toLowerCase()))
        .slice(0, limit)
        .map(({ id }) => ({ id, bm25: -1 }));
    },

    listBriefings: ({ workspaceId, missionId, paneId, limit }) =>
      having(briefingsOf(missionId), { paneId })
        .filter(({ request }) => workspaceId === undefined || request.workspaceId === workspaceId)
        .slice(0, limit),
    hasBriefing: (id) => byId(records.briefings, id) !== null,
    latestBriefingForPane: (paneId) => having(records.briefings, { paneId }).at(-1) ?? null,
    saveBriefing(briefing) {
      if (!change(byId(records.briefings, briefing.id), briefing)) records.briefings.push(briefing);
    },
    setBriefingMeasured: (id, measuredContextTokens) =>
      void change(byId(records.briefings, id), { measuredContextTokens }),
    listRecycles: ({ missionIds, limit }) =>
      records.recycles.filter(({ missionId }) => missionIds.includes(missionId)).slice(0, limit),
    insertRecycle: (recycle) => append(records.recycles, { ...recycle, id: newId('recycle') }),
    listEvents: ({ kind, limit }) => having(records.events, { kind }).slice(0, limit),
    logEvent: (event) => void append(records.events, { ...event, id: records.events.length + 1 }),
    pilotCharsUsed: (paneId) => records.pilotChars.get(paneId) ?? 0,
    addPilotChars: (paneId, chars) => records.pilotChars.set(paneId, store.pilotCharsUsed(paneId) + chars).get(paneId)!,

    stats({ workspaceId, missionId }) {
      const episodes = having(records.episodes, { workspaceId, missionId });
      const tokens = briefingsOf(missionId).map(({ tokensEstimate }) => tokensEstimate);
      return {
        missionId: missionId ?? null,
        briefings: { ...EMPTY_STATS.briefings, count: tokens.length, avgTokens: mean(tokens) ?? 0 },
        episodes: {
          ...EMPTY_STATS.episodes,
          count: episodes.length,
          doneRate: share(having(episodes, { outcome: 'done' }).length, episodes.length),
          reworkRate: share(episodes.filter(({ qaRoundTrips }) => qaRoundTrips > 0).length, episodes.length),
        },
        search: EMPTY_STATS.search,
        recycles: { count: having(records.recycles, { missionId }).length },
      };
    },
    compare: () => [],
    corpusSize: (workspaceId) => ({
      facts: store.listFacts({ workspaceId, limit: 0 }).total,
      episodes: having(records.episodes, { workspaceId }).length,
    }),
    retrievalQuality: () => [...records.retrieval.values()],
    recordRetrieval({ source, corpusBucket, ...call }) {
      const before = records.retrieval.get(`${source}:${corpusBucket}`);
      records.retrieval.set(`${source}:${corpusBucket}`, {
        source,
        corpusBucket,
        total: (before?.total ?? 0) + 1,
        empty: (before?.empty ?? 0) + Number(call.empty),
        underfilled: (before?.underfilled ?? 0) + Number(call.underfilled),
        staleDropped: (before?.staleDropped ?? 0) + call.staleDropped,
        scoreHistogram: withScores(before?.scoreHistogram ?? emptyHistogram(), call.scores),
        updatedAt: now(),
      });
    },

    prune: () => ({ events: 0, artifactBodies: 0, facts: 0, dbBytes: 0 }),
    reset: () => void Object.assign(records, noRecords()),
    close() {},
  };
  return store;
};
