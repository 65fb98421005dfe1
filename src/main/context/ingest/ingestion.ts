import type { ContextHooks } from '../../state/contextFeed/ports.ts';
import type { Git } from '../graph/gitPaths.ts';
import type { NewFact } from '../store/contract.ts';
import type { SqliteContextStore } from '../store/sqliteStore.ts';
import type { createCommits } from './commits.ts';
import type { FileVersions } from './versions.ts';

/** What the hooks share. Their events carry the state's live records: they copy what they need before they queue. */
export interface Ingestion {
  store: SqliteContextStore;
  git: Git;
  queue: (task: () => unknown) => void;
  workspacePaths: Map<string, string>;
  versions: FileVersions;
  commits: ReturnType<typeof createCommits>;
  appStartedAt: number;
}

export type Hooks<Name extends keyof ContextHooks> = Pick<ContextHooks, Name>;

export const MAX_SUBJECT = 200;
export const MAX_STATEMENT = 600;

/** Stores the fact in the place of an older one, if there is one, which hands on its pin. */
export const replaceFact = (
  store: SqliteContextStore,
  old: { id: string; pinned: boolean } | null | undefined,
  fact: NewFact,
): void => {
  const { id } = store.insertFact({ ...fact, pinned: old?.pinned ?? fact.pinned });
  if (old) store.supersedeFact(old.id, id, fact.validFrom);
};
