/** Plays the turns of a scenario, in a terminal or without one. */
import type { TokenCounts } from '@halvek/shared/domain/pricing';
import type { McpServers } from './mcp.ts';
import { doCommonStep, log, type Question, type Step, withSaved } from './scenario.ts';

export interface ToolCall {
  id: string;
  tool: string;
  /** Null: one of the CLI's own tools. */
  server: string | null;
  input: Record<string, unknown>;
}

/** What happens in a turn. Each dialect has its own words for it. */
export type Told =
  | { type: 'turn'; prompt: string }
  | { type: 'say' | 'think'; text: string }
  | { type: 'call'; call: ToolCall }
  | { type: 'result'; call: ToolCall; ok: boolean; text: string }
  | { type: 'usage' | 'subAgent'; usage: TokenCounts }
  | { type: 'image'; name: string }
  | { type: 'end'; how: 'done' | 'interrupted' }
  | { type: 'end'; how: 'failed'; message: string };

export type Tell = (told: Told) => void;

class TurnFailed extends Error {}

interface Stage {
  tell: Tell;
  servers: McpServers;
  signal: AbortSignal;
  ask: (question: Question) => Promise<void>;
  /** Something is about to be printed as it stands. */
  makeRoom?: () => void;
}

let calls = 0;

export const playSteps = async (
  steps: readonly Step[],
  { tell, servers, signal, ask, makeRoom }: Stage,
): Promise<void> => {
  const callTool = async (
    call: Omit<ToolCall, 'id'>,
    run: () => Promise<{ ok: boolean; text: string }> | { ok: boolean; text: string },
  ) => {
    const known = { id: `call_${process.pid}_${++calls}`, ...call };
    tell({ type: 'call', call: known });
    tell({ type: 'result', call: known, ...(await run()) });
  };

  for (const step of steps) {
    signal.throwIfAborted();
    if ('print' in step || 'flood' in step) makeRoom?.();
    if (await doCommonStep(step, signal)) continue;
    if ('say' in step) tell({ type: 'say', text: String(withSaved(step.say)) });
    else if ('think' in step) tell({ type: 'think', text: step.think });
    else if ('usage' in step) {
      const [inputTokens, outputTokens, cacheRead = 0, cacheWrite = 0] = step.usage;
      tell({ type: 'usage', usage: { inputTokens, outputTokens, cacheRead, cacheWrite } });
    } else if ('subAgent' in step) {
      const [inputTokens, outputTokens] = step.subAgent;
      tell({ type: 'subAgent', usage: { inputTokens, outputTokens, cacheRead: 0, cacheWrite: 0 } });
    } else if ('tool' in step) {
      const input = step.detail === undefined ? {} : { command: step.detail };
      await callTool({ tool: step.tool, server: null, input }, () => ({ ok: true, text: 'done' }));
    } else if ('mcp' in step) {
      const input = withSaved(step.args ?? {}) as Record<string, unknown>;
      const call = { tool: step.mcp, server: servers.nameFor(step), input };
      await callTool(call, () => servers.call(step, signal));
    } else if ('image' in step) tell({ type: 'image', name: step.image });
    else if ('ask' in step) await ask(step.ask);
    else if ('error' in step) throw new TurnFailed(step.error);
  }
};

/** One whole turn; false when it failed. */
export const playTurn = async (prompt: string, steps: readonly Step[], stage: Stage): Promise<boolean> => {
  const { tell, signal } = stage;
  tell({ type: 'turn', prompt });
  try {
    await playSteps(steps, stage);
    tell({ type: 'end', how: 'done' });
    return true;
  } catch (error) {
    if (signal.aborted) tell({ type: 'end', how: 'interrupted' });
    else if (error instanceof TurnFailed) tell({ type: 'end', how: 'failed', message: error.message });
    else throw error;
    return signal.aborted;
  }
};

/** The prompts that wait for their turn. */
export class Prompts {
  readonly #name: string;
  readonly #waiting: { prompt: string; signal: AbortSignal }[] = [];
  #stop = new AbortController();
  #wakeUp = () => {};
  #ended = false;

  constructor(name: string) {
    this.#name = name;
  }

  add(prompt: string): void {
    log({ event: 'prompt', name: this.#name, text: prompt });
    this.#waiting.push({ prompt, signal: this.#stop.signal });
    this.#wakeUp();
  }

  /** Stops all turns that were asked for until now. */
  interrupt(): void {
    this.#stop.abort();
    this.#stop = new AbortController();
  }

  end(): void {
    this.#ended = true;
    this.#wakeUp();
  }

  /** Null when no more will come. */
  async next(): Promise<{ prompt: string; signal: AbortSignal } | null> {
    while (!this.#waiting.length && !this.#ended) await new Promise<void>((resolve) => (this.#wakeUp = resolve));
    return this.#waiting.shift() ?? null;
  }
}
