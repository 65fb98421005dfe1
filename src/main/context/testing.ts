/** Small records and a real store for the tests of this folder. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { ContextLiveContext } from '../state/contextFeed/live.ts';
import { newEpisode, newFact } from './records.ts';
import type { ContextGraphFile, NewEpisode, NewFact } from './store/contract.ts';
import { SqliteContextStore } from './store/sqliteStore.ts';

export const scratchFile = (): string => {
  const folder = mkdtempSync(join(tmpdir(), 'context-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return join(folder, 'context.db');
};

/** A store whose clock moves on by a millisecond at each look, so that later is newer. */
export const testStore = (path = ':memory:') => {
  let time = 1000;
  const store = SqliteContextStore.open(path, () => time++);
  onTestFinished(store.close);
  return store;
};

export const aFact = (fact: Partial<NewFact> = {}): NewFact =>
  newFact({
    workspaceId: 'w',
    kind: 'pitfall',
    subject: 'topic',
    statement: 'text',
    source: 'maestro',
    validFrom: 1,
    ...fact,
  });

export const anEpisode = (episode: Partial<ReturnType<typeof newEpisode>> = {}): NewEpisode =>
  newEpisode({ workspaceId: 'w', missionId: 'm', cardId: 'c', title: 'Card', startedAt: 1, ...episode });

export const aFile = (path: string, blobHash: string | null = 'v1'): ContextGraphFile => ({
  path,
  size: 1,
  language: null,
  blobHash,
});

export const aLive = (live: Partial<ContextLiveContext> = {}): ContextLiveContext => ({
  workspaceId: 'w',
  workspacePath: '/shop',
  missionId: 'm',
  worktree: null,
  branch: null,
  hasGit: true,
  boardColumns: [],
  cards: [],
  livePanes: [],
  maestro: { paneId: null, contextTokens: 0, outputTokens: 0 },
  paneContextLimit: null,
  missionUsd: 0,
  ...live,
});

export const aLivePane = (pane: Partial<ContextLiveContext['livePanes'][number]> = {}) => ({
  paneId: 'p',
  label: 'pane-812',
  byPerson: false,
  agentId: null,
  adapter: 'claude' as const,
  model: 'sonnet',
  cardIds: [],
  contextTokens: 0,
  filesTouched: [],
  pendingPrompt: false,
  ...pane,
});
