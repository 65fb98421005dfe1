/** Puts the parts together over one store. Whatever fails in that, missions go on: the engine is then degraded. */
import type { ContextEngineSettings } from '@halvek/shared/domain/contextEngine/settings';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { cutText } from '@halvek/shared/values';
import { lazy } from '../common/lazy.ts';
import { blockEdits } from './blocks.ts';
import { createBriefingCompiler } from './briefing/compile.ts';
import { createChangeNotices } from './changes.ts';
import type { ContextEngine } from './contract.ts';
import { assertFact, bootMemory, notesOnFile } from './facts.ts';
import { defaultGit } from './graph/gitPaths.ts';
import { rebuildApart } from './graph/rebuild.ts';
import { createIngestor } from './ingest/ingestor.ts';
import { createDecisionSupport } from './planning/planCheck.ts';
import { createRecycleSupport } from './planning/recycle.ts';
import { recordingCompiler, recordingDecisions, recordRetrievalQuality } from './quality/record.ts';
import { qualityReport, reportWhileOff } from './quality/report.ts';
import { search } from './search/search.ts';
import { SqliteContextStore } from './store/sqliteStore.ts';
import { FailingCompiler, NoopDecisionSupport, NoopIngestor, NoopRecycleSupport } from './substitutes.ts';
import { struckOutOf } from './struckOut.ts';
import type { openSqliteVecIndex } from './vector/vecIndex.ts';

export interface ContextEngineOptions {
  dbPath: string;
  /** Asked at each use. */
  settings: () => ContextEngineSettings;
  /** It holds for the whole run: the tools that agents see must not change under them. */
  enabledAtBoot: boolean;
  broadcast?: Broadcast;
  now?: () => number;
  vectorIndexFactory?: typeof openSqliteVecIndex;
}

export interface ContextEngineService extends Required<ContextEngine> {
  readonly store: SqliteContextStore;
}

const PARTS = {
  ingestor: createIngestor,
  compiler: createBriefingCompiler,
  decisions: createDecisionSupport,
  recycle: createRecycleSupport,
};

export const createContextEngine = (
  { dbPath, settings, enabledAtBoot: enabled, now = Date.now, ...options }: ContextEngineOptions,
  otherParts: Partial<typeof PARTS> = {},
): ContextEngineService => {
  const { emitChanged, drop: dropNotices } = createChangeNotices(options.broadcast, now);
  const store = enabled
    ? SqliteContextStore.open(dbPath, now, emitChanged)
    : SqliteContextStore.degraded('context engine disabled at boot');

  const parts = { ...PARTS, ...otherParts };
  let composeError: string | null = null;
  const tryCompose = <T>(name: keyof typeof PARTS, build: () => T, substitute: T): T => {
    try {
      return build();
    } catch (error) {
      composeError ??= `${name}: ${(error as Error).message}`;
      return substitute;
    }
  };
  const ingestor = store.degraded
    ? NoopIngestor
    : tryCompose(
        'ingestor',
        () => parts.ingestor(store, defaultGit, now, emitChanged, rebuildApart(dbPath)),
        NoopIngestor,
      );
  const vectors = lazy(async () =>
    (await import('./vector/signal.ts')).createVectorSignal(store, dbPath, options.vectorIndexFactory),
  );

  return {
    enabled,
    store,
    get settings() {
      return settings();
    },
    hooks: ingestor.hooks,
    compiler: recordingCompiler(
      store,
      tryCompose('compiler', () => parts.compiler(store, now), FailingCompiler),
    ),
    decisions: recordingDecisions(
      store,
      tryCompose('decisions', () => parts.decisions(store), NoopDecisionSupport),
    ),
    recycle: tryCompose('recycle', () => parts.recycle(store), NoopRecycleSupport),
    ...blockEdits(store, emitChanged),

    status() {
      const stored = store.status();
      const error = enabled ? (stored.error ?? composeError) : null;
      return { ...stored, enabled, degraded: error !== null, error };
    },

    async search(query, { isByPerson = false } = {}) {
      const { workspaceId, missionId = null, text } = query;
      const { vector: mode = 'off' } = settings();
      const vector = mode === 'off' || store.degraded ? null : await (await vectors()).vectorRuntime(mode, workspaceId);
      const { quality, ...result } = search(store, query, now(), vector);
      if (quality.vector) vectors.ifMade()?.count(quality.vector);
      if (isByPerson) return result;
      recordRetrievalQuality(store, 'search', query, quality);
      const detail = cutText(text, 300);
      store.logEvent({ at: now(), kind: 'search', workspaceId, missionId, detail, hits: result.hits.length });
      return result;
    },

    async assertFact(assertion) {
      const { workspaceId, paneId, files, place } = assertion;
      const versions = place
        ? await ingestor.versions.seenBy({ ...place, workspaceId, paneId }, files)
        : store.fileHashes(workspaceId, files);
      const result = assertFact(store, assertion, versions, now());
      emitChanged({ workspaceId: assertion.workspaceId, missionId: assertion.missionId });
      return result;
    },

    fileNotes: async ({ workspaceId, missionId, paths }, live) =>
      paths.map((path) => notesOnFile(store, { workspaceId, missionId, path }, live, now())),
    async bootMemory(workspaceId, workspacePath, summary) {
      // The project may have gone on since it was opened: by the first briefing of this maestro, that is known.
      if (workspacePath) ingestor.hooks.onWorkspaceOpened({ workspaceId, workspacePath, at: now() });
      return bootMemory(store, workspaceId, summary);
    },
    struckOut: (workspaceId, text) =>
      struckOutOf(store, workspaceId, text).map(({ subject, statement }) => ({ section: subject, content: statement })),
    forgetPane: store.clearPilotBudget,
    retrievalQuality: ({ workspaceId }) => (enabled ? qualityReport(store, workspaceId) : reportWhileOff()),

    reset() {
      store.reset();
      ingestor.startOver();
    },

    async close() {
      await Promise.all([ingestor.stop(), vectors.ifMade()?.close()]);
      dropNotices();
      store.close();
    },
  };
};
