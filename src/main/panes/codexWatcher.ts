import { statSync } from 'node:fs';
import { open, readdir, readFile, readlink, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { PaneMetrics, PaneStatus } from '@halvek/shared/domain/pane';
import { cutText } from '@halvek/shared/values';
import { isObject, type JsonObject, objectOf, parseObject, textOf } from '../common/jsonFields.ts';
import { descendantsOf } from '../common/processTree.ts';
import { codexSessionsRoot, findCodexRollout, realFolder } from '../cli/sessionFiles.ts';
import { CodexUsage } from './codexUsage.ts';
import { JsonlFollower, type JsonlReader, nextLookMs } from './jsonl.ts';
import { codexTalk, lastAnswerIn, textsOf } from './lastAnswer.ts';
import type { PaneWatcher, WatcherSink } from './programObserver.ts';
import { type CliRequest, SessionUsage } from './sessionUsage.ts';

/**
 * How much earlier than its watcher a new session may have begun, for times cut to whole seconds. Any more, and a pane
 * would take the session of one that was closed just before in the same folder.
 */
const BIRTH_WINDOW_MS = 1000;
const FIRST_LINE_MAX = 1024 * 1024;
const FIRST_LINE_PIECE = 64 * 1024;

export interface CodexWatchOptions {
  /** The sessions folder. */
  root?: string;
  /** Follow exactly this session; else the one that begins now in the pane's folder. */
  sessionId?: string | undefined;
  /** The pane's program, whose open files tell which session it is in. Only Linux shows them. */
  pid?: number;
  /** Also tell the status and the tools in use. */
  emitStatus?: boolean;
  onBound?: () => void;
  /** `spent`: what a session counts already to which the program has gone back. */
  onSessionId?: (sessionId: string, spent?: PaneMetrics) => void;
  onRequest?: (request: CliRequest, atMs: number) => void;
}

interface Session {
  path: string;
  id: string | undefined;
  startedAt: number;
}

/** The rollouts that some watcher follows: two panes in one folder must not follow the same. */
const claimedFiles = new Set<string>();
/** Those of panes that are closed. Where the system doesn't tell who writes a file, another pane would take them for its own. */
const endedFiles = new Set<string>();

/** Finds the file in which Codex records a session, its "rollout", and follows it. */
export class CodexUsageWatcher implements PaneWatcher {
  readonly #paneId: string;
  /** As the programs see it, without links. */
  readonly #cwd: string;
  /** Until the rollout names one. */
  readonly #fallbackModel: string;
  readonly #sink: WatcherSink;
  readonly #options: CodexWatchOptions;
  /** Rollouts in which another program records its session. */
  readonly #foreign = new Set<string>();
  /** Those of sub-agents and reviews: the pane itself is in none of them. */
  readonly #sideRollouts = new Set<string>();
  /** Each sub-agent has a rollout of its own, which names the session that has begun it. */
  readonly #subAgents = new Map<string, JsonlFollower>();
  /** Those that work now. */
  readonly #busySubAgents = new Set<string>();
  /** Rollouts that are none of the present session. */
  #others = new Set<string>();
  #usage = new SessionUsage();
  #startedAt = 0;
  /** When the present session was last seen to go on. */
  #seenAt = 0;
  #isLooking = false;
  #pids: number[] | undefined;
  #bound: { path: string; id: string | undefined; since: number; follower: JsonlFollower } | undefined;
  /** An earlier session whose totals of before are still being read. */
  #goneBackTo: string | undefined;
  /** How much still has to be read of what was before. Until then the totals are incomplete. */
  #histories = 0;
  #poll: NodeJS.Timeout | undefined;
  #disposed = false;
  /** Of the agent itself. */
  #status: PaneStatus | undefined;
  #lastStatus: PaneStatus | undefined;

  constructor(paneId: string, cwd: string, fallbackModel: string, sink: WatcherSink, options: CodexWatchOptions = {}) {
    this.#paneId = paneId;
    this.#cwd = realFolder(cwd);
    this.#fallbackModel = fallbackModel;
    this.#sink = sink;
    this.#options = options;
  }

  /** Without links, as open files are named. It may be made only by the first session. */
  get #root(): string {
    return realFolder(this.#options.root ?? codexSessionsRoot());
  }

  start(): void {
    this.#startedAt = Date.now();
    const { sessionId } = this.#options;
    this.#seenAt = this.#startedAt - (sessionId ? 0 : BIRTH_WINDOW_MS);
    const earlier = sessionId ? findCodexRollout(sessionId, this.#root) : null;
    void this.#discover(1, earlier ? [earlier] : undefined, earlier ? statSync(earlier).size : 0);
  }

  async #discover(tries: number, paths?: string[], historyBytes = 0): Promise<void> {
    const read = (paths ?? (await this.#candidates())).map((path) => this.#sessionIn(path));
    const sessions = (await Promise.all(read)).filter((session) => session !== null);
    if (this.#disposed || this.#bound) return;
    // Chosen only now, in one go: other watchers have claimed theirs while the files were read.
    const isFree = (path: string) =>
      !claimedFiles.has(path) && (this.#options.sessionId !== undefined || !endedFiles.has(path));
    const free = sessions.filter(({ path }) => isFree(path)).toSorted((a, b) => a.startedAt - b.startedAt);
    const found = free.find(({ startedAt }) => startedAt >= this.#startedAt) ?? free[0];
    if (found) return this.#bind(found, historyBytes);
    const delay = nextLookMs(tries, Boolean(this.#options.sessionId));
    this.#poll = setTimeout(() => void this.#discover(tries + 1), delay).unref();
  }

  async #candidates(): Promise<string[]> {
    const paths = await rolloutsIn(this.#root, newest);
    const { sessionId } = this.#options;
    if (sessionId) return paths.filter((path) => path.endsWith(`-${sessionId}.jsonl`));
    const modified = await Promise.all(paths.map(modifiedAt));
    const isNew = (index: number) => modified[index]! >= this.#startedAt - BIRTH_WINDOW_MS;
    return paths.filter((path, index) => isNew(index) && !this.#foreign.has(path));
  }

  /** The session that a rollout records, when it can be the one of this pane. */
  async #sessionIn(path: string): Promise<Session | null> {
    if (claimedFiles.has(path)) return null;
    const line = parseObject(await firstLine(path));
    const payload = line?.['payload'];
    if (line?.['type'] !== 'session_meta' || !isObject(payload)) return null;
    const ids = [payload['id'], payload['session_id']].map(textOf);
    const startedAt = Date.parse(textOf(line['timestamp']) ?? textOf(payload['timestamp']) ?? '');
    const { sessionId } = this.#options;
    if (sessionId) return ids.includes(sessionId) ? { path, id: sessionId, startedAt } : null;

    // Turns of a maestro and pictures are drawn in one-shot runs, which may go on in the same folder.
    const isOneShot = payload['source'] === 'exec' || payload['originator'] === 'codex_exec';
    const isSubAgent = isObject(payload['source']);
    const mayBeOurs =
      payload['cwd'] === this.#cwd && !isOneShot && !isSubAgent && startedAt >= this.#startedAt - BIRTH_WINDOW_MS;
    if (mayBeOurs && (await this.#holdsOpen(path))) return { path, id: ids.find(Boolean), startedAt };
    this.#foreign.add(path);
    return null;
  }

  /** Whether the pane's program writes this rollout, and not another Codex in the same folder. */
  async #holdsOpen(path: string): Promise<boolean> {
    const { pid } = this.#options;
    if (!pid || process.platform !== 'linux') return true;
    return (await openRollouts([pid, ...(await descendantsOf(pid))])).includes(path);
  }

  #bind({ path, id }: Pick<Session, 'path' | 'id'>, historyBytes: number, isGoneBackTo = false) {
    claimedFiles.add(path);
    this.#goneBackTo = isGoneBackTo ? id : undefined;
    const usage = new CodexUsage(this.#fallbackModel);
    const record = (line: JsonObject, isHistory: boolean) => {
      if (this.#options.emitStatus && !isHistory) this.#consumeStatus(line['type'], objectOf(line['payload']));
      const request = this.#count(line, usage, isHistory);
      if (!request) return;
      this.#usage.requested(request.contextTokens);
      this.#usage.addTurn();
      if (!isHistory) this.#tellMetrics();
    };
    const follower = this.#followerOf(path, record, historyBytes);
    this.#bound = { path, id, since: this.#seenAt, follower };
    this.#pids = undefined; // the starter that npm installs may have been alone at the last look
    this.#options.onBound?.();
    if (!isGoneBackTo && id) this.#options.onSessionId?.(id);
    if (historyBytes) {
      this.#histories++; // that of its sub-agents
      const isSince = (folder: string) => folder >= path.slice(0, folder.length);
      void this.#findSubAgents((folders) => folders.filter(isSince)).finally(this.#historyRead);
    }
    follower.start();
  }

  #followerOf(path: string, record: JsonlReader['record'], historyBytes: number): JsonlFollower {
    if (historyBytes) this.#histories++;
    return new JsonlFollower(path, { record, historyRead: this.#historyRead }, historyBytes);
  }

  readonly #historyRead = (): void => {
    this.#histories--;
    if (this.#histories || this.#disposed) return;
    if (this.#goneBackTo) this.#options.onSessionId?.(this.#goneBackTo, this.#usage.metrics);
    this.#goneBackTo = undefined;
    this.#tellMetrics();
  };

  async #findSubAgents(choose = newest): Promise<void> {
    const session = this.#bound;
    if (!session?.id) return;
    for (const path of await rolloutsIn(this.#root, choose)) {
      if (path === session.path || this.#others.has(path) || this.#subAgents.has(path)) continue;
      const meta = parseObject(await firstLine(path));
      const isOurs = objectOf(meta?.['payload'])['session_id'] === session.id;
      const past = isOurs ? await bytesBefore(session.since, path) : 0;
      if (this.#disposed || this.#bound !== session) return;
      if (isOurs) this.#followSubAgent(path, past);
      else if (meta) this.#others.add(path);
    }
  }

  /** It has a context of its own. */
  #followSubAgent(path: string, historyBytes: number) {
    if (this.#subAgents.has(path)) return; // two looks at the same time
    const usage = new CodexUsage(this.#fallbackModel);
    const record = (line: JsonObject, isHistory: boolean) => {
      const status = isHistory ? undefined : statusIn(line['type'], objectOf(line['payload']));
      if (status === 'idle') this.#busySubAgents.delete(path);
      else if (status) this.#busySubAgents.add(path);
      if (status) this.#tellStatus();
      if (this.#count(line, usage, isHistory) && !isHistory) this.#tellMetrics();
    };
    const follower = this.#followerOf(path, record, historyBytes);
    this.#subAgents.set(path, follower);
    follower.start();
  }

  get delegates(): boolean {
    return this.#busySubAgents.size > 0;
  }

  /** After "/new" or "/resume", the program writes another rollout. It can also begin with an old one. */
  async look(): Promise<void> {
    const { pid, sessionId } = this.#options;
    if (this.#isLooking || (sessionId && !this.#bound)) return;
    this.#isLooking = true;
    await this.#findSubAgents();
    if (pid) await this.#findPresentSession(pid);
    this.#isLooking = false;
  }

  async #findPresentSession(pid: number): Promise<void> {
    const now = Date.now();
    this.#pids ??= [pid, ...(await descendantsOf(pid))];
    const path = (await openRollouts(this.#pids)).findLast((rollout) => !this.#sideRollouts.has(rollout));
    if (path && path === this.#bound?.path) this.#seenAt = now;
    else if (path && !claimedFiles.has(path)) await this.#goOnWith(path);
  }

  async #goOnWith(path: string): Promise<void> {
    const { id, source } = objectOf(parseObject(await firstLine(path))?.['payload']);
    if (source !== 'cli') {
      if (source) this.#sideRollouts.add(path);
      return;
    }
    const past = await bytesBefore(this.#seenAt, path);
    if (this.#disposed || claimedFiles.has(path)) return;

    clearTimeout(this.#poll);
    this.flush();
    this.#release();
    for (const [agent, follower] of this.#subAgents) {
      if (this.#busySubAgents.has(agent)) continue; // it works on after "/new"
      follower.dispose();
      this.#subAgents.delete(agent);
    }
    this.#usage = new SessionUsage();
    this.#others = new Set();
    this.#bind({ path, id: textOf(id) }, past, past > 0);
  }

  #release() {
    if (!this.#bound) return;
    this.#bound.follower.dispose();
    claimedFiles.delete(this.#bound.path);
  }

  flush(): void {
    for (const follower of [this.#bound?.follower, ...this.#subAgents.values()]) follower?.drain();
  }

  dispose(): void {
    this.#disposed = true;
    clearTimeout(this.#poll);
    this.#release();
    for (const follower of this.#subAgents.values()) follower.dispose();
    if (this.#bound) endedFiles.add(this.#bound.path);
  }

  async lastAnswer(): Promise<string> {
    return this.#bound ? lastAnswerIn(this.#bound.path, codexTalk) : '';
  }

  /** Gives the request that the line tells of, if any. */
  #count(line: JsonObject, usage: CodexUsage, isHistory: boolean): CliRequest | undefined {
    const counted = usage.read(line);
    if (!counted) return undefined;
    const { request, used } = counted;
    const atMs = Date.parse(textOf(line['timestamp']) ?? '');
    this.#usage.add(request.model, used);
    this.#options.onRequest?.(request, Number.isNaN(atMs) ? Date.now() : atMs);
    if (!isHistory) void this.#findSubAgents(); // it may have begun one
    return request;
  }

  #consumeStatus(type: unknown, payload: JsonObject) {
    if (type === 'response_item' && payload['role'] === 'user')
      this.#sink({ type: 'heard', paneId: this.#paneId, text: textsOf(payload['content']) });
    const status = statusIn(type, payload);
    if (!status) return;
    this.#status = status;
    this.#tellStatus();
    if (status !== 'tool_use') return;
    const kind = textOf(payload['type']) ?? '';
    const tool = textOf(payload['name']) ?? (kind === 'local_shell_call' ? 'shell' : kind);
    this.#sink({ type: 'tool_use', paneId: this.#paneId, tool, detail: codexToolDetail(payload) });
  }

  /** Its sub-agents work on while the agent itself has come to rest. */
  #tellStatus() {
    const status = this.#status === 'idle' && this.delegates ? 'tool_use' : this.#status;
    if (status && status !== this.#lastStatus) this.#sink({ type: 'status', paneId: this.#paneId, status });
    this.#lastStatus = status;
  }

  #tellMetrics() {
    if (!this.#histories) this.#sink({ type: 'metrics', paneId: this.#paneId, metrics: this.#usage.metrics });
  }
}

/** Versions of Codex name the ends of a turn differently. */
const STATUSES: Readonly<Record<string, PaneStatus>> = {
  'event_msg task_started': 'thinking',
  'event_msg turn_started': 'thinking',
  'event_msg task_complete': 'idle',
  'event_msg turn_complete': 'idle',
  'event_msg turn_aborted': 'idle',
  'response_item function_call': 'tool_use',
  'response_item custom_tool_call': 'tool_use',
  'response_item local_shell_call': 'tool_use',
  'response_item web_search_call': 'tool_use',
  'response_item function_call_output': 'thinking',
  'response_item custom_tool_call_output': 'thinking',
  'response_item reasoning': 'thinking',
};

const statusIn = (type: unknown, payload: JsonObject): PaneStatus | undefined =>
  STATUSES[`${textOf(type)} ${textOf(payload['type'])}`];

export const codexToolDetail = (payload: JsonObject): string => {
  const input = payload['arguments'] ?? payload['input'] ?? payload['action'] ?? '';
  return cutText(typeof input === 'string' ? input : JSON.stringify(input), 1024); // for the paths in patches, and what a commit is called
};

/** A new session is in one of the last two, also at midnight. */
const newest = (folders: string[]) => folders.slice(-2);

/** Years of sessions lie in folders for year, month and day, of which `choose` gets the paths. */
const rolloutsIn = async (folder: string, choose: (folders: string[]) => string[], depth = 3): Promise<string[]> => {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const paths = (isFolder: boolean) =>
    entries.flatMap((one) => (one.isDirectory() === isFolder ? join(folder, one.name) : [])).toSorted();
  const folders = depth > 0 ? choose(paths(true)) : [];
  const deeper = await Promise.all(folders.map((path) => rolloutsIn(path, choose, depth - 1)));
  return [...deeper.flat(), ...paths(false).filter((path) => /rollout-[^/\\]*\.jsonl$/.test(path))];
};

/** The rollouts that these processes hold open, the one written last at the end. */
const openRollouts = async (pids: readonly number[]): Promise<string[]> => {
  const openFiles = pids.map(async (pid) => {
    const names = await readdir(`/proc/${pid}/fd`).catch(() => []);
    return Promise.all(names.map((name) => readlink(`/proc/${pid}/fd/${name}`).catch(() => '')));
  });
  const paths = (await Promise.all(openFiles)).flat().filter((path) => /\/rollout-[^/]*\.jsonl$/.test(path));
  const times = new Map(await Promise.all(paths.map(async (path) => [path, await modifiedAt(path)] as const)));
  return [...times.keys()].toSorted((a, b) => times.get(a)! - times.get(b)!);
};

/** How much of a rollout was written before that time. The program opens an old one only to write to it. */
const bytesBefore = async (time: number, path: string): Promise<number> => {
  const content = await readFile(path).catch(() => Buffer.alloc(0));
  let offset = 0;
  while (offset < content.length) {
    const writtenAt = /"timestamp":"([^"]+)"/.exec(content.toString('latin1', offset, offset + 100))?.[1];
    if (!writtenAt || Date.parse(writtenAt) >= time) break;
    offset = content.indexOf('\n', offset) + 1 || content.length;
  }
  return offset;
};

const modifiedAt = (path: string) =>
  stat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  );

/** Only the first line is read, not the whole file, and not more than a first line can need. */
const firstLine = async (path: string): Promise<string> => {
  const file = await open(path).catch(() => null);
  if (!file) return '';
  const pieces: Buffer[] = [];
  try {
    for (let offset = 0; offset < FIRST_LINE_MAX;) {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(FIRST_LINE_PIECE), 0, FIRST_LINE_PIECE, offset);
      const piece = buffer.subarray(0, bytesRead);
      const end = piece.indexOf('\n');
      pieces.push(end < 0 ? piece : piece.subarray(0, end));
      if (end >= 0 || !bytesRead) break;
      offset += bytesRead;
    }
    return Buffer.concat(pieces).toString();
  } catch {
    return '';
  } finally {
    await file.close();
  }
};
