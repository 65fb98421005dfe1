import type { Stats } from 'node:fs';
import { open, readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { countOf, isObject, type JsonObject, listOf, objectOf, parseObject, textOf } from '../common/jsonFields.ts';
import { UsageDeduper } from '../cli/headless/usageDeduper.ts';
import { realFolder } from '../cli/sessionFiles.ts';
import { userGeminiHome } from '../cli/userHomes.ts';
import { JsonlFollower, nextLookMs } from './jsonl.ts';
import { geminiTalk, lastAnswerIn, showsAll, textsOf } from './lastAnswer.ts';
import type { PaneWatcher, WatcherSink } from './programObserver.ts';
import { type CliRequest, SessionUsage } from './sessionUsage.ts';

/** The clock of a file system lags behind ours by up to a tick, on a busy machine by more. */
const FILE_CLOCK_LAG_MS = 1000;
/** A new session's first lines hold the names of up to 200 files. */
const HEAD_BYTES = 128 * 1024;
/** There may be hundreds of older sessions, of which one may be resumed. */
const OLDER_LOOK_MS = 5000;

export interface GeminiWatchOptions {
  /** What the CLI was started with. */
  env?: NodeJS.ProcessEnv;
  /** Follow exactly this session; else those that its program begins in the folder. */
  sessionId?: string;
  /** What the program shows, which tells its session from those of others in the folder. */
  screenText?: () => string | null;
  onBound?: () => void;
  /** Told also of earlier requests, when the session is an older one. */
  onRequest?: (request: CliRequest, atMs: number) => void;
}

interface Head {
  sessionId: string;
  /** The home of the program that began it; undefined when it doesn't say. */
  home: string | undefined;
  startedAt: number;
  /** The first one, once there is one. */
  prompt: string | undefined;
}

/** The session files that some watcher follows: two panes in one folder must not follow the same. */
const claimedFiles = new Set<string>();
/** How much of their files was counted for panes that are closed. Another one may resume such a session. */
const countedBytes = new Map<string, number>();
/** Those that look for the sessions of their program. */
const seekers = new Set<GeminiUsageWatcher>();

/**
 * Finds the files in which Gemini CLI records its sessions, and counts what each request has used. "/clear" begins
 * another session, and a resumed one goes on in its old file. Nothing in them tells when a turn ends.
 */
export class GeminiUsageWatcher implements PaneWatcher {
  readonly #paneId: string;
  readonly #cwd: string;
  readonly #fallbackModel: string;
  readonly #sink: WatcherSink;
  readonly #options: GeminiWatchOptions;
  readonly #home: string;
  readonly #usage = new SessionUsage();
  readonly #counted = new UsageDeduper();
  readonly #followers = new Map<string, JsonlFollower>();
  /** Files of other programs, and how long they were: one that grows may have been resumed here. */
  readonly #foreign = new Map<string, number>();
  #lookedAtForeign = 0;
  /** By session, the folder in which its sub-agents have a file each. */
  readonly #subAgentFolders = new Map<string, string>();
  #startedAt = 0;
  /** The CLI's folders, and whether they are of this project. */
  readonly #projects = new Map<string, boolean>();
  /** The file in which the agent itself has written last. */
  #talk: string | undefined;
  #looking: Promise<void> | undefined;
  #poll: NodeJS.Timeout | undefined;
  #disposed = false;

  constructor(paneId: string, cwd: string, fallbackModel: string, sink: WatcherSink, options: GeminiWatchOptions = {}) {
    this.#paneId = paneId;
    this.#cwd = realFolder(cwd);
    this.#fallbackModel = fallbackModel;
    this.#sink = sink;
    this.#options = options;
    this.#home = userGeminiHome(options.env);
  }

  start(): void {
    this.#startedAt = Date.now();
    if (!this.#options.sessionId) seekers.add(this);
    void this.#discover(1);
  }

  async #discover(tries: number): Promise<void> {
    await this.look();
    if (this.#disposed || this.#followers.size > 0) return;
    const delay = nextLookMs(tries, Boolean(this.#options.sessionId));
    this.#poll = setTimeout(() => void this.#discover(tries + 1), delay).unref();
  }

  look(): Promise<void> {
    this.#looking ??= this.#findFiles().finally(() => (this.#looking = undefined));
    return this.#looking;
  }

  async #findFiles(): Promise<void> {
    const looksAtForeign = Date.now() - this.#lookedAtForeign >= OLDER_LOOK_MS;
    if (looksAtForeign) this.#lookedAtForeign = Date.now();
    for (const chats of await this.#chatFolders()) {
      const names = await readdir(chats).catch((): string[] => []);
      for (const name of names) {
        const path = join(chats, name);
        const isSkipped = claimedFiles.has(path) || (this.#foreign.has(path) && !looksAtForeign);
        if (!this.#mayBeOurs(name) || isSkipped) continue;
        const file = await stat(path).catch(() => null);
        const known = this.#foreign.get(path) ?? this.#countedBytes(path);
        if (!file || file.size <= known) continue;
        const head = this.#isOld(file) ? 'old' : await (known ? resumedHeadOf(path, known, file.size) : headOf(path));
        if (this.#disposed) return;
        if (!head || this.#countedBytes(path) > known) continue; // its first lines are not written yet, or another was faster
        const owner = head === 'old' ? null : this.#ownerOf(head);
        if (owner === null) this.#foreign.set(path, file.size);
        else if (owner !== this) void owner?.look();
        if (head === 'old' || owner !== this) continue;
        this.#subAgentFolders.set(head.sessionId, join(chats, head.sessionId));
        // In older versions, a resumed session begins another file, and goes on in the old one.
        for (const other of names) if (isFileOf(head.sessionId, other)) this.#follow(join(chats, other));
      }
    }
    for (const folder of this.#subAgentFolders.values()) {
      const names = await readdir(folder).catch((): string[] => []);
      for (const name of names) if (name.endsWith('.jsonl')) this.#follow(join(folder, name), true);
    }
  }

  /** Each folder names its project in a file. Of CLIs that first start at the same moment, each may make one. */
  async #chatFolders(): Promise<string[]> {
    const root = realFolder(join(this.#home, '.gemini', 'tmp')); // a private home has a link to the user's
    const names = await readdir(root).catch((): string[] => []);
    for (const name of this.#options.sessionId ? [] : names) {
      if (this.#projects.has(name)) continue;
      const project = await readFile(join(root, name, '.project_root'), 'utf8').catch(() => '');
      if (project) this.#projects.set(name, realFolder(project.trim()) === this.#cwd);
    }
    const ours = names.filter((name) => this.#options.sessionId || this.#projects.get(name));
    return ours.map((name) => join(root, name, 'chats'));
  }

  #mayBeOurs(name: string): boolean {
    const { sessionId } = this.#options;
    return sessionId ? isFileOf(sessionId, name) : name.startsWith('session-') && name.endsWith('.jsonl');
  }

  #isOld({ mtimeMs }: Stats): boolean {
    return !this.#options.sessionId && mtimeMs < this.#startedAt - FILE_CLOCK_LAG_MS;
  }

  #countedBytes(path: string): number {
    return this.#options.sessionId ? 0 : (countedBytes.get(path) ?? 0);
  }

  /** null when it is nobody's, undefined when that will be seen later. */
  #ownerOf({ sessionId, home, startedAt, prompt }: Head): GeminiUsageWatcher | null | undefined {
    if (this.#options.sessionId) return sessionId === this.#options.sessionId ? this : null;
    // The runs of maestros and bots have a home each, and so has a pane in a mission.
    if (startedAt < this.#startedAt || (home !== undefined && realFolder(home) !== realFolder(this.#home))) return null;
    const isHere = (one: GeminiUsageWatcher) => home === undefined || one.#home === this.#home;
    const here = [...seekers].filter((one) => one.#cwd === this.#cwd && isHere(one));
    if (prompt === undefined) return undefined; // until then, the file may be deleted
    if (here.length === 1) return this;
    const showing = here.filter((one) => showsAll(one.#options.screenText?.() ?? '', prompt.slice(0, 40)));
    const able = showing.length > 0 ? showing : here;
    return able.find((one) => one.#followers.size === 0) ?? able[0];
  }

  #follow(path: string, isSubAgent = false): void {
    if (this.#disposed || claimedFiles.has(path)) return;
    claimedFiles.add(path);
    const record = (line: JsonObject, isCounted: boolean) => {
      if (!isCounted) this.#consume(line, isSubAgent ? null : path);
    };
    const follower = new JsonlFollower(path, { record }, this.#foreign.get(path) ?? countedBytes.get(path));
    this.#followers.set(path, follower);
    if (this.#followers.size === 1) this.#options.onBound?.();
    follower.start();
  }

  /** An answer is written again with the results of its tools. */
  #consume(line: JsonObject, talk: string | null): void {
    const { id, type, timestamp, model, tokens } = line;
    const isSubAgent = talk === null;
    if (type === 'gemini' || type === 'user') this.#talk = talk ?? this.#talk;
    if (!isSubAgent) void this.look(); // an agent that was called has a file of its own by now
    if (isPrompt(line) && !isSubAgent && Date.parse(textOf(timestamp) ?? '') >= this.#startedAt) {
      this.#usage.addTurn();
      this.#sink({ type: 'heard', paneId: this.#paneId, text: textsOf(line['content']) });
    }
    if (type !== 'gemini' || !isObject(tokens) || !this.#counted.isNew(textOf(id))) return;
    const request = { ...splitGeminiUsage(tokens), model: textOf(model) || this.#fallbackModel };
    const atMs = Date.parse(textOf(timestamp) ?? '') || Date.now();
    this.#options.onRequest?.(request, atMs);
    if (atMs < this.#startedAt) return;
    this.#usage.add(request.model, request);
    if (!isSubAgent) this.#usage.requested(request.contextTokens);
    this.#sink({ type: 'metrics', paneId: this.#paneId, metrics: this.#usage.metrics });
  }

  async lastAnswer(): Promise<string> {
    return this.#talk ? lastAnswerIn(this.#talk, geminiTalk) : '';
  }

  flush(): void {
    for (const follower of this.#followers.values()) follower.drain();
  }

  dispose(): void {
    this.#disposed = true;
    seekers.delete(this);
    clearTimeout(this.#poll);
    for (const [path, follower] of this.#followers) {
      follower.dispose();
      claimedFiles.delete(path);
      if (!this.#options.sessionId) countedBytes.set(path, follower.bytesRead);
    }
  }
}

const firstTextOf = (message: JsonObject | undefined): string =>
  textOf(listOf(message?.['content'])[0]?.['text']) ?? '';

const isPrompt = (line: JsonObject): boolean =>
  line['type'] === 'user' && firstTextOf(line) !== '' && !firstTextOf(line).startsWith('<session_context>');

const isFileOf = (sessionId: string, name: string): boolean =>
  name.startsWith('session-') && name.endsWith(`-${sessionId.slice(0, 8)}.jsonl`);

/**
 * A CLI that starts deletes the sessions that have no prompt yet, also those of programs that run. These then go on in a
 * file that has no head, mostly from a prompt on; without one, it may be anybody's.
 */
const headOfCutFile = (path: string, begun: JsonObject): Head | null => {
  const { timestamp, $set } = begun;
  const startedAt = Date.parse(textOf(timestamp) ?? textOf(objectOf($set)['lastUpdated']) ?? '');
  const sessionId = /-(\w+)\.jsonl$/.exec(path)?.[1];
  return sessionId && startedAt
    ? { sessionId, home: undefined, startedAt, prompt: isPrompt(begun) ? firstTextOf(begun) : '' }
    : null;
};

const textIn = async (path: string, from: number, length: number): Promise<string> => {
  const file = await open(path).catch(() => null);
  try {
    const { buffer, bytesRead } = (await file?.read(Buffer.alloc(length), 0, length, from)) ?? {};
    return buffer?.toString('utf8', 0, bytesRead) ?? '';
  } finally {
    await file?.close();
  }
};

const RESUMED = /^\{"\$set":\{"sessionId":"([^"]+)"/;

/** Who resumes a session writes its id again, and then all that was said. "old": nobody has since it had this length. */
const resumedHeadOf = async (path: string, length: number, size: number): Promise<Head | 'old'> => {
  const lines = (await textIn(path, length, size - length)).split('\n');
  const at = lines.findLastIndex((line) => RESUMED.test(line));
  if (at < 0) return 'old';
  const prompt = lines
    .slice(at + 2)
    .map((line) => parseObject(line) ?? {})
    .find(isPrompt);
  return {
    sessionId: RESUMED.exec(lines[at]!)![1]!,
    home: undefined,
    startedAt: Date.now(),
    prompt: firstTextOf(prompt) || undefined,
  };
};

/** What a session's first two lines tell; null until both are there. */
const headOf = async (path: string): Promise<Head | null> => {
  const [first, second, ...more] = (await textIn(path, 0, HEAD_BYTES)).split('\n');
  const begun = parseObject(first!) ?? {};
  const sessionId = textOf(begun['sessionId']);
  if (!sessionId) return headOfCutFile(path, begun);
  if (more.length === 0) return null;
  const context = parseObject(second!) ?? {};
  const told = listOf(objectOf(context['$set'])['messages'])[0] ?? context; // since 0.72, it is a message like others
  const home = /temporary directory is: (.+)[\\/]\.gemini[\\/]tmp[\\/]/.exec(firstTextOf(told))?.[1];
  const prompt = more.map((line) => parseObject(line) ?? {}).find(isPrompt);
  return {
    sessionId,
    home,
    startedAt: Date.parse(textOf(begun['startTime']) ?? ''),
    prompt: firstTextOf(prompt) || undefined,
  };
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
