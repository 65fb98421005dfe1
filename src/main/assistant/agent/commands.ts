import { randomUUID } from 'node:crypto';
import { HalvekCommand, type HalvekCommandResult, MAX_HALVEK_COMMANDS } from '@halvek/shared/ipc/halvek';
import type { Broadcast } from '@halvek/shared/ipc/pushes';

const EXEC_TIMEOUT_MS = 30_000;

export type HalvekExecuteResult = ({ ok: true } & HalvekCommandResult) | { ok: false; code: string; message: string };

export const badArgs = (message: string) => ({ ok: false, code: 'BAD_ARGS', message }) as const;

/** Has the page carry out what a model asks for, and waits for its answer. */
export class CommandExchange {
  readonly #broadcast: Broadcast;
  readonly #pending = new Map<string, (result: HalvekExecuteResult) => void>();

  constructor(broadcast: Broadcast) {
    this.#broadcast = broadcast;
  }

  async executeCommands(given: unknown[]): Promise<HalvekExecuteResult> {
    if (given.length === 0) return badArgs('No commands given.');
    if (given.length > MAX_HALVEK_COMMANDS) return badArgs(`At most ${MAX_HALVEK_COMMANDS} commands per call.`);
    const commands: HalvekCommand[] = [];
    for (const one of given) {
      const { data, error } = HalvekCommand.safeParse(one);
      if (error) return badArgs(error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join('; '));
      commands.push(data);
    }
    const requestId = randomUUID();
    const { promise, resolve } = Promise.withResolvers<HalvekExecuteResult>();
    const late = {
      ok: false,
      code: 'HALVEK_EXEC_TIMEOUT',
      message: 'The app did not confirm the commands in time.',
    } as const;
    const timer = setTimeout(() => resolve(late), EXEC_TIMEOUT_MS);
    this.#pending.set(requestId, resolve);
    this.#broadcast('halvek:command', { requestId, commands });
    return promise.finally(() => {
      clearTimeout(timer);
      this.#pending.delete(requestId);
    });
  }

  commandResult(result: HalvekCommandResult): void {
    this.#pending.get(result.requestId)?.({ ok: true, ...result });
  }

  shutdown(): void {
    for (const requestId of this.#pending.keys()) this.commandResult({ requestId, results: [] });
  }
}
