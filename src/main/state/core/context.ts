import type { AppState } from '../index.ts';
import type { PaneService } from '../../panes/contract.ts';
import type { StateRepository } from './repository.ts';
import type { Store } from './store.ts';

/** What every module of the state is given. Other modules and late services are reached through `state` when called. */
export interface StateContext {
  state: AppState;
  store: Store;
  repo: StateRepository;
  /** The router to all pane engines. */
  panes: PaneService;
  folders: StateFolders;
  now: () => number;
  readonly exists: (path: string) => boolean;
}

export interface StateFolders {
  /** Copies of files that are attached to cards. null: cards take no files. */
  boardAttachments: string | null;
  /** Files that the person gives with a brief or a message. */
  attachments: string | null;
}
