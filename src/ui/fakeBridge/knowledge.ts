/** What the sample project has learned: the context engine's records, and a memory file with fifty commits. */
import { Briefing } from '@halvek/shared/domain/contextEngine/briefing';
import {
  ContextEpisode,
  ContextFact,
  ContextFactKind,
  ContextProvenance,
} from '@halvek/shared/domain/contextEngine/knowledge';
import type { ContextEngineStatus } from '@halvek/shared/domain/contextEngine/status';
import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { refuse, type Replies } from './fakeBridge.ts';

const HOUR = 3_600_000;
const now = Date.now();
const place = { workspaceId: 'tidepool-web', missionId: 'passkeys' };
const inTurn = <T>(options: readonly T[], n: number) => options[n % options.length]!;
const many = <T>(length: number, make: (n: number) => T) => Array.from({ length }, (_, n) => make(n));

const LESSONS = [
  ['Prices', 'Prices are whole cents. Round once, at the end of the cart, never for each line.', 'src/cart/total.ts'],
  [
    'Sessions',
    'A second device overwrites the first unless the lookup reads sessions.device_id.',
    'src/auth/session.ts',
  ],
  ['Tests', 'Run npm test -- auth before a report; the whole suite takes eleven minutes.', ''],
  ['Migrations', 'A migration that was merged is never edited: <b>add</b> another one.', 'db/migrations/0042.sql'],
  ['max_retry_count', 'The worker gives up after five tries, and the mail stays in the outbox.', 'worker/send.ts'],
] as const;
const CARDS = ['Endpoints for passkeys', 'Replace the session lookup', 'Passkeys table and migration', 'Sign-in guide'];

export const sampleFact = (n: number) => {
  const [subject, statement, path] = inTurn(LESSONS, n);
  return ContextFact.parse({
    ...place,
    id: `fact-${n}`,
    kind: inTurn(ContextFactKind.options, n),
    subject,
    statement,
    source: inTurn(ContextProvenance.options, n + 1),
    sourceRef: null,
    paneId: null,
    confidence: inTurn([0.75, 0.5, 0.9], n),
    pinned: n % 11 === 1,
    validFrom: now,
    invalidAt: n % 7 === 4 ? now : null,
    supersededBy: n % 14 === 11 ? 'fact-0' : null,
    files: path ? [{ path, blobHash: 'a1', stale: n % 6 === 3 }] : [],
    createdAt: now,
    updatedAt: now - n * HOUR,
  });
};

const sampleEpisode = (title: string, n: number) =>
  ContextEpisode.parse({
    ...place,
    taskId: null,
    columnRole: null,
    assigneePaneId: null,
    adapter: null,
    model: null,
    lastReport: null,
    summary: null,
    id: `episode-${n}`,
    kind: n < CARDS.length ? 'card' : 'mission',
    cardId: `card-${n}`,
    title,
    outcome: inTurn(['open', 'failed', 'done', 'aborted', 'done'], n),
    qaRoundTrips: n % 3,
    filesTouched: many(n * 2, (file) => ({
      path: `src/${file}.ts`,
      mode: 'write',
    })),
    costUsd: 0.42 * (n + 1),
    requests: 9 * (n + 1),
    startedAt: now,
    finishedAt: null,
    updatedAt: now,
  });

const sampleBriefing = (title: string, n: number) =>
  Briefing.parse({
    id: `briefing-${n}`,
    request: { ...place, cardId: `card-${n}`, task: { title }, adapter: 'claude' },
    text: `## WHERE\nPath: /home/ana/code/tidepool-web\n\n## TASK\n${title}\n\n## PITFALLS\n- [Sessions] ${LESSONS[1][1]}`,
    tokensEstimate: 640 + 85 * n,
    sections: ['WHERE', 'TASK', 'PITFALLS'].map((id) => ({ id, tokens: 9 * id.length, itemCount: 1 })),
    sources: [],
    omitted: [],
    warnings: n === 0 ? ['## TASK was truncated to fit the token budget.'] : [],
    createdAt: now,
    paneId: null,
    measuredContextTokens: inTurn([null, 910, 700], n),
  });

const status: ContextEngineStatus = {
  enabled: true,
  degraded: false,
  error: null,
  dbPath: '/home/ana/.config/Halvek Evu/context.db',
  dbBytes: 3_480_000,
  queueDepth: 0,
  counts: { blocks: 8, facts: 200, episodes: 5, artifacts: 31, briefings: 4, recycles: 2 },
  lastIngestAt: now - HOUR,
};

export const degradedEngine: Replies = {
  'contextEngine:status': {
    ...status,
    degraded: true,
    error: 'context.db user_version 4 is newer than this build (3)',
    dbBytes: 0,
    counts: { blocks: 0, facts: 0, episodes: 0, artifacts: 0, briefings: 0, recycles: 0 },
    lastIngestAt: null,
  },
};

const COMMITS = 50;

/** As it stood after so many commits. */
const memoryAfter = (commits: number): ProjectMemoryTree => {
  const sizes = { Stack: 5, Architecture: 9, Conventions: 60, Decisions: 3, Pitfalls: 12, Glossary: 0 };
  const sections = Object.entries(sizes).map(([name, size], offset) => {
    const facts = many(Math.round((size * commits) / COMMITS), (n): string => inTurn(LESSONS, n + offset)[1]);
    const kept = name === 'Architecture' ? 2 : 0;
    return { name, items: facts.slice(kept), archived: facts.slice(0, kept) };
  });
  const raw = sections.map(({ name, items }) => [`## ${name}`, ...items].join('\n- ')).join('\n\n');
  return { updatedAt: new Date(now - (COMMITS - commits + 2) * HOUR).toISOString(), sections, raw };
};

export const knowledgeReplies = (): Replies => {
  let known: ContextFact[] | undefined;
  const facts = () => (known ??= many(200, sampleFact));
  const calls = {
    total: 40,
    empty: 3,
    underfilled: 6,
    staleDropped: 2,
    scoreP50: 0.55,
    scoreP90: 0.85,
    missRate: 0.225,
  };
  const recycle = { missionId: place.missionId, contextTokens: 171_204, limit: 160_000 };
  return {
    'contextEngine:status': status,
    'contextEngine:stats': {
      missionId: null,
      briefings: { count: 48, avgTokens: 760, avgMeasuredContextTokens: null },
      episodes: { count: 38, doneRate: 0.9, reworkRate: 0.1, medianUsd: 0.4, medianRequests: 9 },
      search: { count: 40, hitRate: 0.925, misses: 3 },
      recycles: { count: 2 },
    },
    'contextEngine:quality': {
      overall: { ...calls, missions: 3, corpusFacts: 172, corpusEpisodes: 5 },
      bySource: [{ ...calls, source: 'search' }],
      gates: [
        {
          id: 'G1',
          state: 'shut',
          reading: 'shut by absence of evidence: 40 warm calls',
          threshold: 'missRate > 0.15',
        },
        { id: 'G4', state: 'unknown', reading: '2 recycles recorded', threshold: '>= 5 mis-sequenced compositions' },
      ],
    },
    'contextEngine:facts': ({ text, includeInvalid, staleOnly, limit, offset }) => {
      const asked = text?.toLowerCase() ?? '';
      const found = facts()
        .filter(({ invalidAt }) => invalidAt === null || (includeInvalid && !asked))
        .filter(({ files }) => !staleOnly || files.some(({ stale }) => stale))
        .filter(({ subject }) => subject.toLowerCase().includes(asked));
      return { facts: found.slice(offset).slice(0, limit), total: found.length };
    },
    'contextEngine:factUpdate': ({ factId, invalidate, ...patch }) => {
      const at = facts().findIndex(({ id }) => id === factId);
      return (facts()[at] = ContextFact.parse({
        ...facts()[at],
        ...patch,
        ...(invalidate && { invalidAt: Date.now() }),
      }));
    },
    'contextEngine:episodes': () => [...CARDS, 'Passkey sign-in'].map(sampleEpisode),
    'contextEngine:briefings': () => CARDS.map(sampleBriefing),
    'contextEngine:recycles': [
      {
        ...recycle,
        id: 'r2',
        at: now,
        outcome: 'refused',
        reason: 'The maestro was recycled 240s ago.',
        briefText: '',
        briefTokens: 0,
      },
      {
        ...recycle,
        id: 'r1',
        at: now - 240_000,
        outcome: 'restarted',
        reason: null,
        briefText: 'CARDS SO FAR\n  (none yet)',
        briefTokens: 812,
      },
    ],
    'contextEngine:compare': [
      {
        missionId: 'runner',
        name: 'Upgrade the test runner',
        engineOn: true,
        usd: 0.84,
        requests: 0,
        avgContext: 48_200,
        reworkRate: 0.25,
        briefings: 4,
      },
      {
        missionId: 'old',
        name: 'Dark theme',
        engineOn: true,
        usd: 2.1,
        requests: 0,
        avgContext: null,
        reworkRate: 0,
        briefings: 0,
      },
    ],
    'contextEngine:prune': { removed: { events: 12, artifactBodies: 0, facts: 3 }, dbBytes: 3_100_000 },
    'contextEngine:reset': () =>
      refuse('MISSION_RUNNING', 'Cannot reset the context engine while a mission is running.'),

    'projectMemory:read': ({ workspaceId }) =>
      workspaceId === place.workspaceId ? memoryAfter(COMMITS) : { updatedAt: null, sections: [], raw: '' },
    'projectMemory:readAt': ({ hash }) => memoryAfter(Number(hash)),
    'projectMemory:history': ({ workspaceId }) =>
      many(workspaceId === place.workspaceId ? COMMITS : 0, (age) => {
        const { updatedAt, sections } = memoryAfter(COMMITS - age);
        const itemsCount = sections.flatMap(({ items, archived }) => [...items, ...archived]).length;
        return {
          hash: String(COMMITS - age),
          date: updatedAt!,
          message: `Remember lesson ${COMMITS - age}`,
          sectionsCount: 6,
          itemsCount,
        };
      }),
  };
};
