import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { PaneStatus } from '@halvek/shared/domain/pane';
import { cutText } from '@halvek/shared/values';
import { countOf, isObject, type JsonObject, listOf, numberOf, objectOf, textOf } from '../common/jsonFields.ts';
import { UsageDeduper } from '../cli/headless/usageDeduper.ts';
import { claudeSessionFile } from '../cli/sessionFiles.ts';
import { JsonlFollower, type JsonlReader, nextLookMs } from './jsonl.ts';
import { claudeTalk, lastAnswerIn, NO_TURN, textsOf } from './lastAnswer.ts';
import type { PaneWatcher, WatcherSink } from './programObserver.ts';
import { SessionUsage } from './sessionUsage.ts';

/** Follows the transcript of a Claude Code session: its tokens and costs, its tools, and whether it works. */
export class ClaudeUsageWatcher implements PaneWatcher {
  readonly #paneId: string;
  readonly #fallbackModel: string;
  readonly #sink: WatcherSink;
  readonly #path: string;
  readonly #follower: JsonlFollower;
  readonly #usage = new SessionUsage();
  readonly #counted = new UsageDeduper();
  /** By the names of their files. */
  readonly #subAgents = new Map<string, JsonlFollower>();
  /** Until they have ended, the end of a turn is not the end of the work. */
  #hasBackgroundAgents = false;
  /** How many files still have an earlier part to be read. Until then the totals are incomplete. */
  #histories = 0;
  #isFollowing = false;
  #poll: NodeJS.Timeout | undefined;
  #disposed = false;

  /** `isNew`: what the transcript holds already has only just happened. */
  constructor(paneId: string, cwd: string, fallbackModel: string, sink: WatcherSink, sessionId: string, isNew = false) {
    this.#paneId = paneId;
    this.#fallbackModel = fallbackModel;
    this.#sink = sink;
    this.#path = claudeSessionFile(cwd, sessionId);
    this.#follower = this.#followerOf(this.#path, this.#consume, isNew ? 0 : sizeOf(this.#path));
  }

  #followerOf(path: string, record: JsonlReader['record'], historyBytes: number): JsonlFollower {
    if (historyBytes) this.#histories++;
    const historyRead = () => {
      this.#histories--;
      this.#tellMetrics();
    };
    return new JsonlFollower(path, { record, historyRead }, historyBytes);
  }

  start(): void {
    this.#pollFor(1);
  }

  #pollFor(tries: number) {
    this.look();
    if (this.#isFollowing) return;
    this.#poll = setTimeout(() => this.#pollFor(tries + 1), nextLookMs(tries)).unref();
  }

  look(): void {
    if (this.#disposed) return;
    if (!this.#isFollowing && sizeOf(this.#path)) {
      this.#isFollowing = true;
      this.#follower.start();
    }
    this.#findSubAgents();
  }

  /** Each sub-agent writes a transcript of its own, which counts for tokens and costs only. */
  #findSubAgents() {
    const folder = join(this.#path.replace(/\.jsonl$/, ''), 'subagents');
    for (const name of namesIn(folder)) {
      if (!name.endsWith('.jsonl') || this.#subAgents.has(name)) continue;
      const counted = new UsageDeduper();
      const record = (line: JsonObject, isHistory: boolean) => {
        const { id, usage, model } = objectOf(line['message']);
        if (line['type'] !== 'assistant' || !isObject(usage) || !counted.isNew(textOf(id))) return;
        this.#count(usage, textOf(model) || this.#fallbackModel);
        if (!isHistory) this.#tellMetrics();
      };
      const path = join(folder, name);
      const follower = this.#followerOf(path, record, sizeOf(path));
      this.#subAgents.set(name, follower);
      follower.start();
    }
  }

  flush(): void {
    if (this.#disposed) return;
    this.#findSubAgents();
    for (const follower of [this.#follower, ...this.#subAgents.values()]) follower.drain();
  }

  dispose(): void {
    this.#disposed = true;
    clearTimeout(this.#poll);
    for (const follower of [this.#follower, ...this.#subAgents.values()]) follower.dispose();
  }

  lastAnswer(): Promise<string> {
    return lastAnswerIn(this.#path, claudeTalk);
  }

  readonly #consume = (line: JsonObject, isHistory: boolean): void => {
    const { type, subtype, message } = line;
    if (type === 'assistant' && isObject(message)) return this.#onAnswer(line, message, isHistory);
    if (type === 'cost-state') return this.#onCost(line, isHistory);
    if (isHistory || line['isMeta'] === true || line['isSidechain'] === true) return;
    if (line['isCompactSummary'] === true) return; // written as if the user had said it
    if (type === 'user') this.#onUser(line);
    const ownCommand = type === 'system' && subtype === 'local_command' && commandIn(textOf(line['content']) ?? '');
    if (ownCommand) this.#sink({ type: 'heard', paneId: this.#paneId, text: ownCommand });
    // What it is told in the middle of a turn waits there.
    if (type === 'queue-operation' && textOf(line['content']))
      this.#sink({ type: 'heard', paneId: this.#paneId, text: textOf(line['content'])! });
    if (type === 'system' && subtype === 'turn_duration') {
      const hadAgents = this.#hasBackgroundAgents;
      this.#hasBackgroundAgents = countOf(line['pendingBackgroundAgentCount']) > 0;
      if (this.#hasBackgroundAgents) this.#tellStatus('tool_use');
      else if (hadAgents) this.#tellStatus('idle');
    }
  };

  /** At the end of a session, the CLI sums up what it has cost, with requests that stand in no transcript. */
  #onCost({ totalCostUSD, hasUnknownModelCost }: JsonObject, isHistory: boolean) {
    const usd = numberOf(totalCostUSD);
    if (usd === undefined || hasUnknownModelCost === true) return;
    this.#findSubAgents();
    for (const subAgent of this.#subAgents.values()) subAgent.drain(); // the sum covers them
    this.#usage.costIs(usd);
    if (!isHistory) this.#tellMetrics();
  }

  /** A prompt, or the result of a tool. */
  #onUser({ message, toolUseResult }: JsonObject) {
    if (objectOf(toolUseResult)['status'] === 'async_launched') this.#hasBackgroundAgents = true;
    const { content } = objectOf(message);
    const text = textOf(content) ?? textOf(listOf(content)[0]?.['text']) ?? '';
    if (text.startsWith('[Request interrupted')) return this.#tellStatus('idle');
    if (text) this.#sink({ type: 'heard', paneId: this.#paneId, text: commandIn(text) ?? textsOf(content) });
    if (!NO_TURN.test(text)) this.#tellStatus('thinking');
  }

  #onAnswer(line: JsonObject, message: JsonObject, isHistory: boolean) {
    if (line['isApiErrorMessage'] === true) {
      if (!isHistory && line['isSidechain'] !== true) this.#endTurn();
      return; // the CLI's own words, and no request
    }
    // One response comes as several lines, each with its id and the usage of the whole.
    const isNew = this.#counted.isNew(textOf(message['id']) || textOf(line['requestId']));
    if (isNew && isObject(message['usage'])) {
      this.#usage.requested(this.#count(message['usage'], textOf(message['model']) || this.#fallbackModel));
      if (!isHistory) this.#tellMetrics();
    }
    const content = listOf(message['content']);
    if (!isHistory) {
      for (const { type, name, input } of content) {
        if (type !== 'tool_use') continue;
        const detail = describeToolInput(input);
        this.#sink({ type: 'tool_use', paneId: this.#paneId, tool: textOf(name) ?? 'tool', detail });
      }
    }

    const stopReason = message['stop_reason'];
    // A sub-agent that is done hands over to the agent, which goes on.
    const endsTurn = stopReason === 'end_turn' && line['isSidechain'] !== true;
    if (endsTurn && isNew) {
      this.#usage.addTurn();
      if (!isHistory) this.#tellMetrics();
    }
    if (isHistory) return;
    if (stopReason === 'tool_use') this.#tellStatus('tool_use');
    else if (endsTurn) this.#endTurn();
    else if (content.some(({ type }) => type === 'thinking')) this.#tellStatus('thinking');
  }

  #endTurn() {
    this.#findSubAgents(); // whoever waits for the end reads the costs next
    if (!this.#hasBackgroundAgents) this.#tellStatus('idle');
  }

  /** Gives the size of the request's context. */
  #count(usage: JsonObject, model: string): number {
    const inputTokens = countOf(usage['input_tokens']);
    const cacheRead = countOf(usage['cache_read_input_tokens']);
    const cacheWrite = countOf(usage['cache_creation_input_tokens']);
    this.#usage.add(model, { inputTokens, outputTokens: countOf(usage['output_tokens']), cacheRead, cacheWrite });
    return inputTokens + cacheRead + cacheWrite;
  }

  #tellMetrics() {
    if (!this.#histories) this.#sink({ type: 'metrics', paneId: this.#paneId, metrics: this.#usage.metrics });
  }
  #tellStatus(status: PaneStatus) {
    this.#sink({ type: 'status', paneId: this.#paneId, status });
  }
}

/** It writes its own commands down in parts, in an order that varies. */
const commandIn = (text: string): string | undefined => {
  const part = (name: string) => new RegExp(`<command-${name}>([^]*?)</command-${name}>`).exec(text)?.[1];
  return part('name') && `${part('name')} ${part('args') ?? ''}`;
};

const sizeOf = (path: string): number => {
  try {
    return statSync(path).size;
  } catch {
    return 0; // not there yet, or not ours to read: the pane works without it
  }
};

const namesIn = (folder: string): string[] => {
  try {
    return existsSync(folder) ? readdirSync(folder) : [];
  } catch {
    return []; // not ours to read
  }
};

const DETAIL_FIELDS = ['file_path', 'path', 'command', 'pattern', 'query', 'url', 'description'];
const DETAIL_LENGTH = 90;
const LENGTH_WITH_PATHS = 1024; // the project's memory can do nothing with half a path, and those in worktrees are long

/** The part of a tool's input that tells most, in a few words. */
export const describeToolInput = (input: unknown): string => {
  const fields = objectOf(input);
  const detail = DETAIL_FIELDS.map((name) => textOf(fields[name])).find(Boolean) ?? '';
  const most = [fields.file_path, fields.command].includes(detail) ? LENGTH_WITH_PATHS : DETAIL_LENGTH;
  return detail.length > most ? `${cutText(detail, most)}…` : detail;
};
