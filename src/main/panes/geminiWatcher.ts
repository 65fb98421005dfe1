import { open, readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { countOf, isObject, type JsonObject, listOf, objectOf, parseObject, textOf } from '../common/jsonFields.ts';
import { UsageDeduper } from '../cli/headless/usageDeduper.ts';
import { realFolder } from '../cli/sessionFiles.ts';
import { userGeminiHome } from '../cli/userHomes.ts';
import type { PaneSink } from './contract.ts';
import { JsonlFollower } from './jsonl.ts';
import { type CliRequest, SessionUsage } from './sessionUsage.ts';
import type { PaneWatcher } from './terminalSession.ts';

const POLL_MS = 1200;
/** The caller knows the session, and waits for its file. */
const KNOWN_POLL_MS = 300;
const SLOW_POLL_MS = 10_000;
const SLOW_AFTER_TRIES = 150;
/** A new session's first lines hold the names of up to 200 files. */
const HEAD_BYTES = 128 * 1024;

export interface GeminiWatchOptions {
  /** What the CLI was started with. */
  env?: NodeJS.ProcessEnv;
  /** Follow exactly this session; else those that its program begins in the folder. */
  sessionId?: string;
  onBound?: () => void;
  /** Told also of earlier requests, when the session is an older one. */
  onRequest?: (request: CliRequest, atMs: number) => void;
}

interface Head {
  sessionId: string;
  /** The home of the program that began it; undefined when it doesn't say. */
  home: string | undefined;
  startedAt: number;
}

/** The session files that some watcher follows: two panes in one folder must not follow the same. */
const claimedFiles = new Set<string>();

/**
 * Finds the files in which Gemini CLI records its sessions, and counts what each request has used. "/clear" begins
 * another session, and a resumed one goes on in its old file. Nothing in them tells when a turn ends.
 */
export class GeminiUsageWatcher implements PaneWatcher {
  readonly #paneId: string;
  readonly #cwd: string;
  readonly #fallbackModel: string;
  readonly #sink: PaneSink;
  readonly #options: GeminiWatchOptions;
  readonly #home: string;
  readonly #usage = new SessionUsage();
  readonly #counted = new UsageDeduper();
  readonly #followers = new Map<string, JsonlFollower>();
  /** Files of other programs. */
  readonly #foreign = new Set<string>();
  /** By session, the folder in which its sub-agents have a file each. */
  readonly #subAgentFolders = new Map<string, string>();
  #startedAt = 0;
  #chats: string | undefined;
  #looking: Promise<void> | undefined;
  #poll: NodeJS.Timeout | undefined;
  #disposed = false;

  constructor(paneId: string, cwd: string, fallbackModel: string, sink: PaneSink, options: GeminiWatchOptions = {}) {
    this.#paneId = paneId;
    this.#cwd = realFolder(cwd);
    this.#fallbackModel = fallbackModel;
    this.#sink = sink;
    this.#options = options;
    this.#home = userGeminiHome(options.env);
  }

  start(): void {
    this.#startedAt = Date.now();
    void this.#discover(1);
  }

  async #discover(tries: number): Promise<void> {
    await this.look();
    if (this.#disposed || this.#followers.size > 0) return;
    const delay = this.#options.sessionId ? KNOWN_POLL_MS : tries < SLOW_AFTER_TRIES ? POLL_MS : SLOW_POLL_MS;
    this.#poll = setTimeout(() => void this.#discover(tries + 1), delay).unref();
  }

  look(): Promise<void> {
    this.#looking ??= this.#findFiles().finally(() => (this.#looking = undefined));
    return this.#looking;
  }

  async #findFiles(): Promise<void> {
    for (const chats of await this.#chatFolders()) {
      const names = await readdir(chats).catch((): string[] => []);
      for (const name of names) {
        const path = join(chats, name);
        if (!this.#mayBeOurs(name) || claimedFiles.has(path) || this.#foreign.has(path)) continue;
        const head = (await this.#isOld(path)) ? 'old' : await headOf(path);
        if (this.#disposed) return;
        if (!head || claimedFiles.has(path)) continue; // its first lines are not written yet, or another was faster
        if (head === 'old' || !this.#isOurs(head)) {
          this.#foreign.add(path);
          continue;
        }
        this.#subAgentFolders.set(head.sessionId, join(chats, head.sessionId));
        // A resumed session begins another file, and goes on in the old one.
        for (const other of names) if (isFileOf(head.sessionId, other)) this.#follow(join(chats, other));
      }
    }
    for (const folder of this.#subAgentFolders.values()) {
      const names = await readdir(folder).catch((): string[] => []);
      for (const name of names) if (name.endsWith('.jsonl')) this.#follow(join(folder, name), true);
    }
  }

  /** The CLI has a folder for each project, which names it in a file. */
  async #chatFolders(): Promise<string[]> {
    if (this.#chats) return [this.#chats];
    const root = realFolder(join(this.#home, '.gemini', 'tmp')); // a private home has a link to the user's
    const projects = await readdir(root).catch((): string[] => []);
    const chats = projects.map((name) => join(root, name, 'chats'));
    if (this.#options.sessionId) return chats;
    for (const name of projects) {
      const project = await readFile(join(root, name, '.project_root'), 'utf8').catch(() => '');
      if (project && realFolder(project.trim()) === this.#cwd) this.#chats = join(root, name, 'chats');
    }
    return this.#chats ? [this.#chats] : [];
  }

  #mayBeOurs(name: string): boolean {
    const { sessionId } = this.#options;
    return sessionId ? isFileOf(sessionId, name) : name.startsWith('session-') && name.endsWith('.jsonl');
  }

  /** There may be hundreds. */
  async #isOld(path: string): Promise<boolean> {
    if (this.#options.sessionId) return false;
    const found = await stat(path).catch(() => null);
    return found !== null && found.mtimeMs < this.#startedAt;
  }

  #isOurs({ sessionId, home, startedAt }: Head): boolean {
    if (this.#options.sessionId) return sessionId === this.#options.sessionId;
    // The runs of maestros and bots have a home each, and so has a pane in a mission.
    return startedAt >= this.#startedAt && (home === undefined || realFolder(home) === realFolder(this.#home));
  }

  #follow(path: string, isSubAgent = false): void {
    if (this.#disposed || claimedFiles.has(path)) return;
    claimedFiles.add(path);
    const follower = new JsonlFollower(path, { record: (line) => this.#consume(line, isSubAgent) });
    this.#followers.set(path, follower);
    if (this.#followers.size === 1) this.#options.onBound?.();
    follower.start();
  }

  /** An answer is written again with the results of its tools. */
  #consume({ id, type, timestamp, model, tokens, content }: JsonObject, isSubAgent: boolean): void {
    if (!isSubAgent) void this.look(); // an agent that was called has a file of its own by now
    const isPrompt = type === 'user' && listOf(content)[0]?.['text'] !== undefined;
    if (isPrompt && !isSubAgent && Date.parse(textOf(timestamp) ?? '') >= this.#startedAt) this.#usage.addTurn();
    if (type !== 'gemini' || !isObject(tokens) || !this.#counted.isNew(textOf(id))) return;
    const request = { ...splitGeminiUsage(tokens), model: textOf(model) || this.#fallbackModel };
    const atMs = Date.parse(textOf(timestamp) ?? '') || Date.now();
    this.#options.onRequest?.(request, atMs);
    if (atMs < this.#startedAt) return;
    this.#usage.add(request.model, request);
    if (!isSubAgent) this.#usage.requested(request.contextTokens);
    this.#sink({ type: 'metrics', paneId: this.#paneId, metrics: this.#usage.metrics });
  }

  flush(): void {
    for (const follower of this.#followers.values()) follower.drain();
  }

  dispose(): void {
    this.#disposed = true;
    clearTimeout(this.#poll);
    for (const [path, follower] of this.#followers) {
      follower.dispose();
      claimedFiles.delete(path);
    }
  }
}

const isFileOf = (sessionId: string, name: string): boolean =>
  name.startsWith('session-') && name.endsWith(`-${sessionId.slice(0, 8)}.jsonl`);

/** What a session's first two lines tell; null until both are there. */
const headOf = async (path: string): Promise<Head | null> => {
  const file = await open(path).catch(() => null);
  if (!file) return null;
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
    const [first, second, ...more] = buffer.toString('utf8', 0, bytesRead).split('\n');
    const sessionId = textOf(parseObject(first!)?.['sessionId']);
    if (!sessionId || more.length === 0) return null;
    const [message] = listOf(objectOf(parseObject(second!)?.['$set'])['messages']);
    const text = textOf(listOf(message?.['content'])[0]?.['text']) ?? '';
    const home = /temporary directory is: (.+)[\\/]\.gemini[\\/]tmp[\\/]/.exec(text)?.[1];
    return { sessionId, home, startedAt: Date.parse(textOf(parseObject(first!)?.['startTime']) ?? '') };
  } finally {
    await file.close();
  }
};

/** Its input holds the cached tokens. What a tool brings in and what the model thinks are told apart, and paid alike. */
const splitGeminiUsage = (tokens: JsonObject) => {
  const [input, cacheRead] = [countOf(tokens['input']) + countOf(tokens['tool']), countOf(tokens['cached'])];
  return {
    inputTokens: Math.max(0, input - cacheRead),
    outputTokens: countOf(tokens['output']) + countOf(tokens['thoughts']),
    cacheRead,
    cacheWrite: 0,
    contextTokens: input,
  };
};
