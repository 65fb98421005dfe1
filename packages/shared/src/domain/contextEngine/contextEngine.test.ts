import { expect, test } from 'vitest';
import { BriefingRequest, estimateTokens } from './briefing.ts';
import { ContextArtifact, ContextEpisode, ContextFact } from './knowledge.ts';
import { ContextQuery } from './search.ts';
import { ContextEngineSettings } from './settings.ts';

const fact = {
  id: 'f',
  workspaceId: 'w',
  missionId: null,
  kind: 'convention',
  subject: 'tests',
  statement: 'Tests stand beside the code.',
  source: 'user',
  sourceRef: null,
  paneId: null,
  confidence: 1,
  validFrom: 1,
  invalidAt: null,
  supersededBy: null,
  createdAt: 1,
  updatedAt: 1,
};
const episode = {
  id: 'e',
  workspaceId: 'w',
  missionId: 'm',
  kind: 'card',
  cardId: 'c',
  taskId: null,
  title: 'Login',
  columnRole: null,
  assigneePaneId: null,
  adapter: null,
  model: null,
  outcome: 'open',
  startedAt: 1,
  finishedAt: null,
  lastReport: null,
  summary: null,
  updatedAt: 1,
};
const artifact = {
  id: 'a',
  workspaceId: 'w',
  missionId: 'm',
  cardId: null,
  kind: 'report',
  title: 'Report',
  body: '',
  path: null,
  mimeType: null,
  source: 'report',
  createdAt: 1,
};
const query = { workspaceId: 'w', text: 'login' };
const request = { workspaceId: 'w', missionId: 'm', task: { title: 'Login' }, adapter: 'claude' };

test.each([
  [ContextFact, fact, { tags: [], pinned: false, files: [] }],
  [
    ContextFact,
    { ...fact, files: [{ path: 'a.ts', blobHash: null }] },
    { tags: [], pinned: false, files: [{ path: 'a.ts', blobHash: null, stale: false }] },
  ],
  [
    ContextEpisode,
    episode,
    {
      description: '',
      qaRoundTrips: 0,
      blockedCount: 0,
      filesTouched: [],
      costUsd: 0,
      requests: 0,
      contextPeak: 0,
    },
  ],
  [ContextArtifact, artifact, { truncated: false }],
  [ContextQuery, query, { limit: 10, maxCharsPerHit: 600, includeStale: false }],
  [
    BriefingRequest,
    request,
    {
      task: { title: 'Login', description: '', acceptance: [], files: [] },
      budgetTokens: 1200,
      pinnedFactIds: [],
    },
  ],
  [
    ContextEngineSettings,
    {},
    {
      enabled: true,
      maestroContextLimit: 160_000,
      briefingBudgetTokens: 1200,
      paneNearLimitPct: 0.75,
      pilotSearchCharBudget: 30_000,
    },
  ],
  [
    ContextEngineSettings,
    { enabled: false, maestroContextLimit: null, vector: 'shadow' },
    { briefingBudgetTokens: 1200, paneNearLimitPct: 0.75, pilotSearchCharBudget: 30_000 },
  ],
])('the smallest record takes its defaults (%#)', (record, smallest, defaults) => {
  expect(record.parse(smallest)).toEqual({ ...smallest, ...defaults });
});

test.each([
  [ContextFact, { ...fact, subject: 'x'.repeat(201) }],
  [ContextFact, { ...fact, statement: '' }],
  [ContextFact, { ...fact, confidence: 1.01 }],
  [ContextEpisode, { ...episode, missionId: null }],
  [ContextQuery, { ...query, text: '' }],
  [ContextQuery, { ...query, filePaths: Array(33).fill('a.ts') }],
  [ContextQuery, { ...query, limit: 51 }],
  [ContextQuery, { ...query, maxCharsPerHit: 79 }],
  [BriefingRequest, { ...request, budgetTokens: 1200.5 }],
  [ContextEngineSettings, { briefingBudgetTokens: 599 }],
  [ContextEngineSettings, { briefingBudgetTokens: 2501 }],
  [ContextEngineSettings, { paneNearLimitPct: 0.96 }],
  [ContextEngineSettings, { maestroContextLimit: 0 }],
  [ContextEngineSettings, { pilotSearchCharBudget: 0 }],
])('a record out of its bounds is refused (%#)', (record, bad) => {
  expect(record.safeParse(bad).success).toBe(false);
});

test('lists that a record takes by default are its own', () => {
  ContextFact.parse(fact).tags.push('shared');
  BriefingRequest.parse(request).task.files.push('shared.ts');
  expect(ContextFact.parse(fact).tags).toEqual([]);
  expect(BriefingRequest.parse(request).task.files).toEqual([]);
});

test.each([
  [39, 'claude', 11],
  [9, 'grok', 3],
  [42, 'evu', 10],
  [9, 'constructor', 3],
  [0, 'claude', 0],
])('%i characters for %s are about %i tokens', (length, adapter, tokens) => {
  expect(estimateTokens('x'.repeat(length), adapter)).toBe(tokens);
});
