import { homedir } from 'node:os';
import type { MockTranscript, TranscriptStep } from '@halvek/shared/domain/mockTranscript';
import { emptyMetrics, type Pane, type PaneMetrics } from '@halvek/shared/domain/pane';
import { computeUsd } from '@halvek/shared/domain/pricing';
import { own } from '@halvek/shared/values';
import type { Delivery, PaneService, PaneSink, RunningPane } from '../contract.ts';
import { MOCK_SCROLLBACK_CAP_BYTES, ScrollbackBuffer } from '../scrollback.ts';
import { say } from '../texts.ts';
import { pickTranscript } from './transcripts.ts';

const userLine = (prompt: string) => `\r\n\x1b[48;5;236m\x1b[38;5;255m ❯ ${prompt}\x1b[K\x1b[0m\r\n\r\n`;
const interrupted = () => `\r\n\x1b[38;5;203m⏸ ${say('interrupted')}\x1b[0m\r\n`;

/** Panes that play a script instead of running a program. */
export class MockPaneService implements PaneService {
  readonly #sink: PaneSink;
  #created = 0;

  constructor(sink: PaneSink) {
    this.#sink = sink;
  }

  async create(pane: Pane): Promise<MockPtySession> {
    return new MockPtySession(pane, pickTranscript(pane.adapter, this.#created++), this.#sink);
  }
}

/** One pane's script, played step by step. */
export class MockPtySession implements RunningPane {
  readonly #paneId: string;
  readonly #model: string;
  readonly #script: MockTranscript;
  readonly #sink: PaneSink;
  readonly #values: Readonly<Record<string, string>>;
  readonly #buffer = new ScrollbackBuffer(MOCK_SCROLLBACK_CAP_BYTES);
  #metrics: PaneMetrics = emptyMetrics();
  /** Set while a step is waiting: the pane is busy. */
  #timer: NodeJS.Timeout | undefined;
  #replies = 0;
  #closed = false;

  constructor({ id, model, effort, cwd }: Pane, script: MockTranscript, sink: PaneSink) {
    this.#paneId = id;
    this.#model = model;
    this.#script = script;
    this.#sink = sink;
    this.#values = { model, effort, cwd: cwd.startsWith(homedir()) ? `~${cwd.slice(homedir().length)}` : cwd };
    this.#play(script.intro);
  }

  get scrollback(): string {
    return this.#buffer.toString();
  }

  #play([step, ...rest]: readonly TranscriptStep[]): void {
    this.#timer = undefined;
    if (!step) return;
    const timer = setTimeout(() => {
      this.#apply(step);
      if (this.#timer === timer) this.#play(rest); // else a listener has stopped the script
    }, step.delayMs);
    this.#timer = timer;
  }

  #apply({ data, tool, addTokens, endTurn, status }: TranscriptStep): void {
    const paneId = this.#paneId;
    if (data) this.#show(data.replace(/\{\{(\w+)\}\}/g, (whole, name: string) => own(this.#values, name) ?? whole));
    if (tool) this.#sink({ type: 'tool_use', paneId, tool: tool.name, detail: tool.detail });
    if (addTokens || endTurn) {
      this.#metrics = this.#count(addTokens, endTurn ? 1 : 0);
      this.#sink({ type: 'metrics', paneId, metrics: this.#metrics });
    }
    if (status) this.#sink({ type: 'status', paneId, status });
  }

  #count(added: TranscriptStep['addTokens'], turns: number): PaneMetrics {
    const before = this.#metrics;
    const counts = {
      inputTokens: before.inputTokens + (added?.input ?? 0),
      outputTokens: before.outputTokens + (added?.output ?? 0),
      cacheRead: before.cacheRead + (added?.cacheRead ?? 0),
      cacheWrite: before.cacheWrite + (added?.cacheWrite ?? 0),
    };
    const contextTokens = counts.inputTokens + counts.cacheRead + counts.cacheWrite;
    return {
      ...counts,
      turns: before.turns + turns,
      contextTokens,
      contextPeak: Math.max(before.contextPeak, contextTokens),
      requests: before.requests + 1,
      usd: computeUsd(this.#model, counts),
    };
  }

  #show(chunk: string): void {
    this.#buffer.append(chunk);
    this.#sink({ type: 'data', paneId: this.#paneId, chunk });
  }

  async send(prompt: string): Promise<Delivery> {
    if (this.#closed) return 'takenBack';
    if (this.#timer) return 'busy';
    this.#show(userLine(prompt));
    const { replies } = this.#script;
    this.#play(replies[this.#replies++ % replies.length] ?? []);
    return 'taken';
  }

  async interrupt(): Promise<boolean> {
    if (!this.#timer) return false;
    this.#stop();
    this.#show(interrupted());
    this.#sink({ type: 'status', paneId: this.#paneId, status: 'idle' });
    return true;
  }

  async close(): Promise<void> {
    this.#closed = true;
    this.#stop();
    this.#buffer.clear();
  }

  #stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}
