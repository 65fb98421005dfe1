import { lineSplitter } from '@halvek/shared/lines';
import type { JsonObject } from '../../common/jsonFields.ts';
import { CliProcess, type ProcessEnd, type Program } from '../cliProcess.ts';
import { RunOutput } from '../runOutput.ts';
import { withoutServer } from './events.ts';
import type { OneShotPlan, StreamPlan } from './plan.ts';
import type { OpenTurn } from './turn.ts';

export interface SessionOptions<Plan> {
  plan: Plan;
  program: Program;
  /** The names of its MCP servers. */
  servers: readonly string[];
  /** All that the CLI prints, as it is. */
  onOutput?: ((chunk: string) => void) | undefined;
}

interface Start {
  args: readonly string[];
  input: 'open' | { text: string } | null;
  /** Who gets what the process tells just now. */
  turn: () => OpenTurn | undefined;
  onEvent?: (event: JsonObject) => void;
}

/** Neither an event nor the frame of a stack. */
const isComplaint = (line: string) => !/^\s*(?:$|[{}]|at\s)/.test(line);

/** One process of a session, read in its CLI's dialect. */
export class SessionProcess {
  /** Also when it could not be started. */
  readonly ended: Promise<ProcessEnd>;
  readonly #process: CliProcess | undefined;

  constructor({ plan, program, servers, onOutput }: SessionOptions<StreamPlan | OneShotPlan>, start: Start) {
    const { promise, resolve: onEnd } = Promise.withResolvers<ProcessEnd>();
    this.ended = promise;
    const read = plan.createReader();
    const readNoise = lineSplitter((text) => {
      if (isComplaint(text)) start.turn()?.take({ kind: 'noise', text });
    });
    const output = new RunOutput((chunk) => {
      onOutput?.(chunk);
      readNoise(chunk);
    });
    const onEvent = (json: JsonObject) => {
      const turn = start.turn();
      turn?.clock.touch();
      start.onEvent?.(json);
      for (const event of read(json)) {
        turn?.take(event.kind === 'tool' ? { ...event, name: withoutServer(event.name, servers) } : event);
      }
    };
    const { args, input } = start;
    try {
      this.#process = new CliProcess({ program, args, cwd: plan.cwd, env: plan.env, input, output, onEvent, onEnd });
    } catch (error) {
      onEnd({ code: -1, error: error as Error });
    }
  }

  write(text: string): void {
    this.#process?.write(text); // when it can't take it, its end tells why
  }

  stop(): void {
    this.#process?.endInput();
    this.#process?.stop();
  }
}

export const whyNotStarted = (label: string, error: NodeJS.ErrnoException): string => {
  if (error.code === 'E2BIG') return `The text is too long for ${label}. Shorten it, or choose a model of another CLI.`;
  return error.code === 'ENOENT' ? `${label} is not installed.` : error.message;
};
