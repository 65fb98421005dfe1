/** The whole engine with plain rules and without a file: it gives well-formed answers when the real one is missing. */
import { type Briefing, BRIEFING_BUDGET_MAX, BriefingRequest } from '@halvek/shared/domain/contextEngine/briefing';
import { ContextQuery } from '@halvek/shared/domain/contextEngine/search';
import { ContextEngineSettings } from '@halvek/shared/domain/contextEngine/settings';
import { blockEdits } from '../blocks.ts';
import type { BriefingCompiler, ContextEngine, DecisionSupport, RecycleSupport } from '../contract.ts';
import { episodeNote, liveEditorsOf } from '../facts.ts';
import { digest } from '../planning/digest.ts';
import { checkPlan } from '../planning/planCheck.ts';
import { briefOf, createRotations, missionNotes } from '../planning/recycle.ts';
import { newEpisode, newFact } from '../records.ts';
import type { NewBlock, NewFact } from '../store/contract.ts';
import { plainBriefing } from './briefing.ts';
import { standbyHooks } from './hooks.ts';
import { createMemoryStore } from './memoryStore.ts';
import { substringSearch } from './search.ts';

const DEFAULT_SETTINGS = ContextEngineSettings.parse({ briefingBudgetTokens: BRIEFING_BUDGET_MAX });
const SEEDED = { workspaceId: 'ws_1', missionId: 'm_1' };
/** One count of rotations serves all missions. */
const ANY_MISSION = '';

interface StandbyOptions {
  now?: () => number;
  settings?: Partial<ContextEngineSettings>;
  enabled?: boolean;
}

export class FakeContextEngine implements ContextEngine {
  enabled: boolean;
  settings: ContextEngineSettings;
  /** Counts in place of the live maestro's. */
  maestroContextTokens = 0;
  recycleBlocked: Omit<Extract<ReturnType<RecycleSupport['canRecycle']>, { ok: false }>, 'ok'> | null = null;
  readonly store;
  readonly hooks;
  readonly calls;
  readonly appendBlock;
  readonly replaceBlock;
  readonly #now: () => number;
  readonly #rotations = createRotations(() => 'MAESTRO_CONTEXT_RECYCLE — call maestro_yield.');
  #degraded = false;
  #closed = false;
  #briefings = 0;

  constructor({ now = Date.now, settings, enabled = true }: StandbyOptions = {}) {
    this.#now = now;
    this.enabled = enabled;
    this.settings = { ...DEFAULT_SETTINGS, ...settings };
    this.store = createMemoryStore(now);
    const { hooks, calls } = standbyHooks(this.store);
    this.hooks = hooks;
    this.calls = calls;
    const edits = blockEdits(
      this.store,
      () => {},
      (label) => `auto-created by FakeContextEngine (${label})`,
    );
    this.appendBlock = edits.appendBlock;
    this.replaceBlock = edits.replaceBlock;
  }

  readonly compiler: BriefingCompiler = {
    compile: (request, live) => this.#saved(plainBriefing(this.store, request, live, this.#nextBriefing())),
  };

  readonly decisions: DecisionSupport = {
    planCheck: (plan) => checkPlan(this.store, plan, [], null),
    digest: (live, settings) =>
      digest({ ...live, maestro: { ...live.maestro, contextTokens: this.maestroContextTokens } }, settings),
  };

  readonly recycle: RecycleSupport = {
    check: (_live, settings) =>
      this.#rotations.check(ANY_MISSION, this.maestroContextTokens, settings.maestroContextLimit),
    notes: (workspaceId, missionId) => missionNotes(this.store, workspaceId, missionId),
    brief: (_live, resumeText) => briefOf(resumeText),
    record: (recycle) => {
      this.store.insertRecycle(recycle);
      if (recycle.outcome === 'restarted') this.#rotations.forget(ANY_MISSION);
    },
    canRecycle: () => (this.recycleBlocked ? { ok: false, ...this.recycleBlocked } : { ok: true }),
  };

  status() {
    const error = this.#degraded ? 'FakeContextEngine.setDegraded(true)' : null;
    return { ...this.store.status(), enabled: this.enabled, degraded: this.#degraded, error };
  }

  search: ContextEngine['search'] = async (query) => ({
    hits: substringSearch(this.store, query),
    partial: false,
    tookMs: 0,
  });

  fileNotes: ContextEngine['fileNotes'] = async ({ workspaceId, missionId, paths }, live) =>
    paths.map((path) => {
      const query = {
        workspaceId,
        missionId: missionId ?? undefined,
        text: path,
        kinds: ['fact'],
        limit: 50,
        includeStale: true,
      };
      const facts = substringSearch(this.store, ContextQuery.parse(query));
      const episodes = this.store.listEpisodes({ workspaceId, paths: [path], limit: Infinity });
      return {
        path,
        exists: true,
        stale: facts.some(({ stale }) => stale),
        facts,
        episodes: episodes.map((episode) => episodeNote(episode, episode.startedAt)),
        neighbours: this.store.neighbours(workspaceId, [path], 20),
        liveEditors: liveEditorsOf(path, live),
      };
    });

  assertFact: ContextEngine['assertFact'] = async ({ files, supersedes, ...given }) => {
    const { workspaceId, kind, subject } = given;
    const active = this.store
      .findFacts({ workspaceId, kind, limit: Infinity })
      .find((fact) => fact.subject === subject);
    const superseded = supersedes ?? active?.id ?? null;
    const refs = files.map((path) => ({ path, blobHash: null }));
    const fact = this.store.insertFact(newFact({ ...given, files: refs, validFrom: this.#now() }));
    if (superseded) this.store.supersedeFact(superseded, fact.id, fact.validFrom);
    return { fact, superseded };
  };

  bootMemory: ContextEngine['bootMemory'] = async (_workspaceId, _workspacePath, summary) => summary;

  struckOut = () => [];

  forgetPane(paneId: string) {
    this.store.records.pilotChars.delete(paneId);
  }
  reset() {
    this.store.reset();
  }
  async close() {
    this.#closed = true;
  }
  isClosed() {
    return this.#closed;
  }
  /** It changes only what the status says. */
  setDegraded(degraded: boolean) {
    this.#degraded = degraded;
  }

  seedFact(fact: Partial<NewFact> = {}) {
    const seed = { kind: 'note', subject: 'seed', statement: 'seeded fact', source: 'user', confidence: 0.8 } as const;
    return this.store.insertFact(newFact({ ...SEEDED, ...seed, missionId: null, validFrom: this.#now(), ...fact }));
  }
  seedEpisode(episode: Partial<ReturnType<typeof newEpisode>> = {}) {
    return this.store.upsertEpisode(
      newEpisode({ ...SEEDED, cardId: 'c_1', title: 'seeded card', startedAt: this.#now(), ...episode }),
    );
  }
  seedBlock(block: Partial<NewBlock> = {}) {
    const seed = { label: 'project:conventions', description: 'seeded block', value: '', source: 'user' } as const;
    return this.store.upsertBlock({ ...SEEDED, ...seed, missionId: null, limit: 20_000, readOnly: false, ...block });
  }
  seedBriefing(briefing: Partial<Briefing> = {}) {
    const request = BriefingRequest.parse({
      ...SEEDED,
      task: { title: 'seed' },
      adapter: 'claude',
      budgetTokens: BRIEFING_BUDGET_MAX,
    });
    const empty = { text: '', tokensEstimate: 0, sections: [], sources: [], omitted: [], warnings: [] };
    return this.#saved({
      ...this.#nextBriefing(),
      ...empty,
      request,
      paneId: null,
      measuredContextTokens: null,
      ...briefing,
    });
  }

  #nextBriefing() {
    return { id: `briefing_${++this.#briefings}`, createdAt: this.#now() };
  }
  #saved(briefing: Briefing) {
    this.store.saveBriefing(briefing);
    return briefing;
  }
}
