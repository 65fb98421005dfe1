import { existsSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { emptyMetrics, type Pane, type PaneMetrics } from '@halvek/shared/domain/pane';
import { readJson } from '../cli/logins.ts';
import { claudeSessionFile } from '../cli/sessionFiles.ts';
import { claudeHome } from '../cli/userHomes.ts';
import { countOf, objectOf, textOf } from '../common/jsonFields.ts';
import { ClaudeUsageWatcher } from './claudeWatcher.ts';
import type { PaneWatcher, WatcherSink } from './programObserver.ts';

/**
 * Follows a pane of Claude Code from one session to the next: "/clear" begins a transcript under a new id. Each running
 * CLI names its present session in a file of `~/.claude/sessions`.
 */
export class ClaudeSessions implements PaneWatcher {
  readonly #pane: Pick<Pane, 'id' | 'cwd' | 'model'>;
  readonly #sink: WatcherSink;
  readonly #onSession: (sessionId: string, spent?: PaneMetrics) => void;
  readonly #startedAt = Date.now();
  /** When the present session was last seen to go on. */
  #seenAt = this.#startedAt;
  #sessionId: string;
  #watcher: ClaudeUsageWatcher;
  #processFile: string | undefined;
  #isLooking = false;
  #disposed = false;

  constructor(
    pane: Pick<Pane, 'id' | 'cwd' | 'model'>,
    sessionId: string,
    sink: WatcherSink,
    onSession: (sessionId: string, spent?: PaneMetrics) => void,
  ) {
    this.#pane = pane;
    this.#sessionId = sessionId;
    this.#sink = sink;
    this.#onSession = onSession;
    this.#watcher = new ClaudeUsageWatcher(pane.id, pane.cwd, pane.model, sink, sessionId);
  }

  start(): void {
    this.#onSession(this.#sessionId);
    this.#watcher.start();
  }

  async look(): Promise<void> {
    this.#watcher.look();
    if (this.#isLooking) return;
    this.#isLooking = true;
    const now = Date.now();
    const sessionId = await this.#presentSession();
    this.#isLooking = false;
    if (sessionId === this.#sessionId) this.#seenAt = now;
    else if (sessionId && !this.#disposed) this.#goOnWith(sessionId);
  }

  async #presentSession(): Promise<string | undefined> {
    this.#processFile ??= await this.#findProcessFile();
    const sessionId = this.#processFile && textOf(objectOf(await readJson(this.#processFile))['sessionId']);
    return sessionId && /^[\w-]+$/.test(sessionId) ? sessionId : undefined; // it becomes a path and an argument
  }

  /** The file's name is the process id, which a starter script hides from us. A killed CLI leaves its file behind. */
  async #findProcessFile(): Promise<string | undefined> {
    const folder = join(claudeHome(), 'sessions');
    for (const name of await readdir(folder).catch((): string[] => [])) {
      if (!name.endsWith('.json')) continue;
      const { sessionId, startedAt } = objectOf(await readJson(join(folder, name)));
      if (sessionId === this.#sessionId && countOf(startedAt) >= this.#startedAt - 1000) return join(folder, name);
    }
    return undefined;
  }

  #goOnWith(sessionId: string): void {
    const { id: paneId, cwd, model } = this.#pane;
    this.flush();
    this.#watcher.dispose();
    this.#sessionId = sessionId;
    // The transcript of a new session may have begun before we saw it. An older one was resumed.
    const path = claudeSessionFile(cwd, sessionId);
    const isNew = !existsSync(path) || statSync(path).birthtimeMs > this.#seenAt;
    if (isNew) {
      this.#watcher = new ClaudeUsageWatcher(paneId, cwd, model, this.#sink, sessionId, true);
      this.start();
      this.#sink({ type: 'metrics', paneId, metrics: emptyMetrics() }); // its context is empty
      return;
    }
    let isTold = false;
    const sink: WatcherSink = (event) => {
      // A session's first totals are those of its past, which was spent elsewhere or is counted already.
      if (event.type === 'metrics' && !isTold) this.#onSession(sessionId, event.metrics);
      isTold ||= event.type === 'metrics';
      this.#sink(event);
    };
    this.#watcher = new ClaudeUsageWatcher(paneId, cwd, model, sink, sessionId);
    this.#watcher.start();
  }

  flush(): void {
    this.#watcher.flush();
  }

  lastAnswer(): Promise<string> {
    return this.#watcher.lastAnswer();
  }

  dispose(): void {
    this.#disposed = true;
    this.#watcher.dispose();
  }
}
