import type { AppState } from '../index.ts';
import type { PaneRouter } from '../../panes/router.ts';
import type { StateRepository } from './repository.ts';
import type { Store } from './store.ts';

/**
 * What a module of the state is given. It names the other modules and late services that it uses, as in
 * `StateContext<'missions' | 'panes'>`, and reaches them through `state` when called.
 */
export interface StateContext<Uses extends keyof AppState = never> {
  state: Pick<AppState, Uses>;
  store: Store;
  repo: StateRepository;
  panes: PaneRouter;
  folders: StateFolders;
  now: () => number;
  /** Never `existsSync`: on a network drive that has gone silent, it would hold the whole app. */
  readonly exists: (path: string) => Promise<boolean>;
}

/** For those that join modules or use nearly all of them. */
export type WholeContext = StateContext<keyof AppState>;

export interface StateFolders {
  /** Copies of files that are attached to cards. null: cards take no files. */
  boardAttachments: string | null;
  /** Files that the person gives with a brief or a message. */
  attachments: string | null;
}
