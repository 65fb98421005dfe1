/** A state for tests: kept in memory, its panes pretended, its pushes recorded. */
import type { Pane } from '@halvek/shared/domain/pane';
import type { PushChannel, Pushes } from '@halvek/shared/ipc/pushes';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { AnswerResult, Delivery, PendingPrompt, SendOptions } from '../panes/contract.ts';
import { PaneRouter } from '../panes/router.ts';
import { oneEngine } from '../panes/testing.ts';
import type { Dirty } from './core/domains.ts';
import type { StateRepository } from './core/repository.ts';
import { AppState, type AppStateOptions } from './index.ts';
import { defaultSnapshot } from './settings/defaults.ts';

export * from './testRecords.ts';

/** Holds what the last save wrote. */
class MemoryRepository implements StateRepository {
  readonly serviceCredentials = { baseUrl: '', key: '', deviceId: 'device' };
  stored: AppSnapshot = defaultSnapshot();
  readonly saves: ('all' | Dirty)[] = [];

  async load(): Promise<AppSnapshot> {
    return structuredClone(this.stored);
  }

  save(snapshot: AppSnapshot, dirty: 'all' | Dirty = 'all'): void {
    this.stored = structuredClone(snapshot);
    this.saves.push(dirty);
  }
}

/** Accepts everything and starts nothing. A test replaces the method whose answer it wants otherwise. */
export class FakePanes extends PaneRouter {
  readonly open = new Set<string>();
  readonly sent: ({ paneId: string; prompt: string } & SendOptions)[] = [];
  readonly written: { paneId: string; data: string }[] = [];
  readonly interrupted: string[] = [];
  readonly closed: string[] = [];
  readonly prompts = new Map<string, PendingPrompt>();

  constructor() {
    super(oneEngine({ create: async () => ({ scrollback: '' }) }));
  }

  override async create(pane: Pane): Promise<void> {
    this.open.add(pane.id);
  }
  override async send(paneId: string, prompt: string, options?: SendOptions): Promise<Delivery> {
    this.sent.push({ paneId, prompt, ...options });
    return 'taken';
  }
  override write(paneId: string, data: string): void {
    this.written.push({ paneId, data });
  }
  override async answer(_paneId: string): Promise<AnswerResult> {
    return 'refused';
  }
  override async interrupt(paneId: string): Promise<boolean> {
    this.interrupted.push(paneId);
    return true;
  }
  override async close(paneId: string): Promise<void> {
    this.open.delete(paneId);
    this.closed.push(paneId);
  }
  override async closeAll(): Promise<void> {
    await Promise.all([...this.open].map((paneId) => this.close(paneId)));
  }
  override scrollback(_paneId: string): string {
    return '';
  }
  override async lastAnswer(_paneId: string): Promise<string> {
    return '';
  }
  override pendingPrompt(paneId: string): PendingPrompt | null {
    return this.prompts.get(paneId) ?? null;
  }
}

type Push = { [C in PushChannel]: { channel: C; payload: Pushes[C] } }[PushChannel];

/** `testState({ missions: [aMission({ status: 'running' })] })`. The payloads of `pushes` are live, not copies. */
export const testState = (fields: Partial<AppSnapshot> = {}, options: Partial<AppStateOptions> = {}) => {
  const pushes: Push[] = [];
  const snapshot = { ...defaultSnapshot(), ...fields };
  const repo = new MemoryRepository();
  const panes = new FakePanes();
  const state = new AppState({
    snapshot,
    repo,
    panes,
    broadcast: (channel, payload) => void pushes.push({ channel, payload } as Push),
    exists: async () => true, // the folders of its workspaces are made up
    ...options,
  });
  /** The payloads that one channel has got. */
  const pushed = <C extends PushChannel>(channel: C) =>
    pushes.flatMap((push) => (push.channel === channel ? [push.payload as Pushes[C]] : []));
  return { state, snapshot, repo, panes, pushes, pushed };
};
