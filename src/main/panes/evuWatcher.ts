import { emptyMetrics, type PaneStatus } from '@halvek/shared/domain/pane';
import { PromptKind, type PaneEvent } from '@halvek/shared/domain/paneEvent';
import { computeUsd } from '@halvek/shared/domain/pricing';
import { countOf, type JsonObject, textOf } from '../common/jsonFields.ts';
import type { PaneSink } from './contract.ts';
import { JsonlFollower } from './jsonl.ts';
import type { PaneWatcher } from './programObserver.ts';

/** Follows the file in which our own agent CLI tells what it does. */
export class EvuAgentEventsWatcher implements PaneWatcher {
  readonly #paneId: string;
  readonly #pricingModel: string;
  readonly #sink: PaneSink;
  readonly #follower: JsonlFollower;
  readonly #metrics = emptyMetrics();

  constructor(paneId: string, pricingModel: string, sink: PaneSink, path: string) {
    this.#paneId = paneId;
    this.#pricingModel = pricingModel;
    this.#sink = sink;
    this.#follower = new JsonlFollower(path, { record: this.#consume });
  }

  start(): void {
    this.#follower.start();
  }
  flush(): void {
    this.#follower.drain();
  }
  dispose(): void {
    this.#follower.dispose();
  }

  /** Later versions may tell more kinds of events, which mean nothing here. */
  readonly #consume = (row: JsonObject): void => {
    const paneId = this.#paneId;
    switch (row['event']) {
      case 'turn_start':
      case 'compacting':
        return this.#tellStatus('thinking');
      case 'turn_end':
        this.#metrics.turns++;
        this.#tellMetrics();
        return this.#tellStatus('idle');
      case 'tool_start':
        this.#tellStatus('tool_use');
        return this.#sink({
          type: 'tool_use',
          paneId,
          tool: textOf(row['tool']) ?? 'tool',
          detail: textOf(row['detail']) ?? '',
        });
      case 'usage':
        this.#count(row);
        return this.#tellMetrics();
      case 'prompt': {
        const kind = PromptKind.nullable().safeParse(row['kind'] ?? null);
        if (kind.success) this.#sink({ type: 'prompt', paneId, kind: kind.data });
        return;
      }
      case 'error': {
        const message = `${textOf(row['code']) ?? 'UNKNOWN'}: ${textOf(row['message']) ?? 'evu-agent error'}`;
        this.#sink({ type: 'error', paneId, message } satisfies PaneEvent);
      }
    }
  };

  #count(row: JsonObject) {
    const metrics = this.#metrics;
    metrics.inputTokens += countOf(row['input']);
    metrics.outputTokens += countOf(row['output']);
    metrics.cacheRead += countOf(row['cacheRead']);
    metrics.cacheWrite += countOf(row['cacheWrite']);
    metrics.contextTokens = countOf(row['contextTokens']); // of this request alone
    metrics.contextPeak = Math.max(metrics.contextPeak, metrics.contextTokens);
    metrics.requests++;
    metrics.credits = (metrics.credits ?? 0) + countOf(row['credits']);
    metrics.usd = computeUsd(this.#pricingModel, metrics);
  }

  #tellMetrics() {
    this.#sink({ type: 'metrics', paneId: this.#paneId, metrics: { ...this.#metrics } });
  }
  #tellStatus(status: PaneStatus) {
    this.#sink({ type: 'status', paneId: this.#paneId, status });
  }
}
