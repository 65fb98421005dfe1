import { statSync } from 'node:fs';
import { emptyMetrics, type PaneStatus } from '@halvek/shared/domain/pane';
import { computeUsd, type TokenCounts } from '@halvek/shared/domain/pricing';
import { cutText, roundHalfUp } from '@halvek/shared/values';
import { countOf, isObject, type JsonObject, listOf, objectOf, textOf } from '../common/jsonFields.ts';
import { UsageDeduper } from '../cli/headless/usageDeduper.ts';
import { claudeSessionFile } from '../cli/sessionFiles.ts';
import type { PaneSink } from './contract.ts';
import { JsonlFollower } from './jsonl.ts';
import type { PaneWatcher } from './terminalSession.ts';

/** Claude Code may write its transcript only with the first prompt, which can be hours away. */
const POLL_MS = 1200;
const SLOW_POLL_MS = 10_000;
const SLOW_AFTER_TRIES = 150;

/** Follows the transcript of a Claude Code session: its tokens and costs, its tools, and whether it works. */
export class ClaudeUsageWatcher implements PaneWatcher {
  readonly #paneId: string;
  readonly #fallbackModel: string;
  readonly #sink: PaneSink;
  readonly #path: string;
  readonly #follower: JsonlFollower;
  readonly #metrics = emptyMetrics();
  /** One session can use several models: a sub-agent often runs on a cheaper one. */
  readonly #tokensByModel = new Map<string, TokenCounts>();
  readonly #counted = new UsageDeduper();
  #poll: NodeJS.Timeout | undefined;

  constructor(paneId: string, cwd: string, fallbackModel: string, sink: PaneSink, sessionId: string) {
    this.#paneId = paneId;
    this.#fallbackModel = fallbackModel;
    this.#sink = sink;
    this.#path = claudeSessionFile(cwd, sessionId);
    const reader = { record: this.#consume, historyRead: () => this.#tellMetrics() };
    this.#follower = new JsonlFollower(this.#path, reader, sizeOf(this.#path));
  }

  start(): void {
    this.#look(1);
  }

  #look(tries: number) {
    if (sizeOf(this.#path)) return this.#follower.start();
    const delay = tries < SLOW_AFTER_TRIES ? POLL_MS : SLOW_POLL_MS;
    this.#poll = setTimeout(() => this.#look(tries + 1), delay).unref();
  }

  flush(): void {
    this.#follower.drain();
  }

  dispose(): void {
    clearTimeout(this.#poll);
    this.#follower.dispose();
  }

  readonly #consume = (line: JsonObject, isHistory: boolean): void => {
    const message = line['message'];
    if (line['type'] !== 'assistant' || !isObject(message)) return;
    // One response comes as several lines, each with its id and the usage of the whole.
    const isNew = this.#counted.isNew(textOf(message['id']) || textOf(line['requestId']));
    if (isNew && isObject(message['usage'])) {
      this.#count(message['usage'], textOf(message['model']) || this.#fallbackModel);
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
      this.#metrics.turns++;
      if (!isHistory) this.#tellMetrics();
    }
    if (isHistory) return;
    if (stopReason === 'tool_use') this.#tellStatus('tool_use');
    else if (endsTurn) this.#tellStatus('idle');
    else if (content.some(({ type }) => type === 'thinking')) this.#tellStatus('thinking');
  };

  #count(usage: JsonObject, model: string) {
    const used: TokenCounts = {
      inputTokens: countOf(usage['input_tokens']),
      outputTokens: countOf(usage['output_tokens']),
      cacheRead: countOf(usage['cache_read_input_tokens']),
      cacheWrite: countOf(usage['cache_creation_input_tokens']),
    };
    const metrics = this.#metrics;
    const ofModel = this.#tokensByModel.get(model) ?? emptyMetrics();
    this.#tokensByModel.set(model, ofModel);
    for (const field of ['inputTokens', 'outputTokens', 'cacheRead', 'cacheWrite'] as const) {
      metrics[field] += used[field];
      ofModel[field] += used[field];
    }
    metrics.contextTokens = used.inputTokens + used.cacheRead + used.cacheWrite;
    metrics.contextPeak = Math.max(metrics.contextPeak, metrics.contextTokens);
    metrics.requests++;
  }

  #tellMetrics() {
    const usd = [...this.#tokensByModel].reduce((sum, [model, tokens]) => sum + computeUsd(model, tokens), 0);
    this.#metrics.usd = roundHalfUp(usd, 4);
    this.#sink({ type: 'metrics', paneId: this.#paneId, metrics: { ...this.#metrics } });
  }
  #tellStatus(status: PaneStatus) {
    this.#sink({ type: 'status', paneId: this.#paneId, status });
  }
}

const sizeOf = (path: string): number => {
  try {
    return statSync(path).size;
  } catch {
    return 0; // not there yet, or not ours to read: the pane works without it
  }
};

const DETAIL_FIELDS = ['file_path', 'path', 'command', 'pattern', 'query', 'url', 'description'];
const DETAIL_LENGTH = 90;

/** The part of a tool's input that tells most, in a few words. */
export const describeToolInput = (input: unknown): string => {
  const fields = objectOf(input);
  const detail = DETAIL_FIELDS.map((name) => textOf(fields[name])).find(Boolean) ?? '';
  return detail.length > DETAIL_LENGTH ? `${cutText(detail, DETAIL_LENGTH)}…` : detail;
};
