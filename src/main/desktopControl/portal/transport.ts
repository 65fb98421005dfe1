/** Starts a helper in Python when it is first needed, and again after it has ended, and speaks JSON lines with it. */
import { spawn, type ChildProcessByStdio } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { parseObject, textOf, type JsonObject } from '../../common/jsonFields.ts';
import { systemPython } from '../drivers/linux/session.ts';

const PORTAL_HELPER_SCRIPT = fileURLToPath(new URL('./helper.py', import.meta.url));

type HelperFailure = {
  ok: false;
  code: 'denied' | 'failed' | 'no-session' | 'refused' | 'unavailable';
  message?: string;
};
export type HelperReply = ({ ok: true } & JsonObject) | HelperFailure;
type HelperProcess = ChildProcessByStdio<Writable, Readable, null>;

export const startHelper = (env: NodeJS.ProcessEnv, script = PORTAL_HELPER_SCRIPT): HelperProcess =>
  spawn(systemPython(), ['-I', '-u', script], { env, stdio: ['pipe', 'pipe', 'ignore'] });

interface Helper {
  child?: HelperProcess;
  /** Null once it listens, else why it never will. */
  fatal: Promise<string | null>;
  pending: Map<unknown, (reply: HelperReply) => void>;
}

export const EXITED: HelperFailure = { ok: false, code: 'failed', message: 'the portal helper exited' };

export class HelperTransport {
  readonly #start: () => HelperProcess;
  readonly #bootTimeoutMs: number;
  readonly #listeners: ((event: string) => void)[] = [];
  #helper: Helper | null = null;
  #lastId = 0;

  constructor(start: () => HelperProcess, bootTimeoutMs = 10_000) {
    this.#start = start;
    this.#bootTimeoutMs = bootTimeoutMs;
  }

  /** "closed": the desktop has ended the session. "exit": the helper has ended. */
  onEvent(listener: (event: string) => void): void {
    this.#listeners.push(listener);
  }

  /** Never rejects, and has no time limit: a dialog stays open for as long as the person likes. */
  async request(op: string, args: object = {}): Promise<HelperReply> {
    const helper = (this.#helper ??= this.#boot());
    const fatal = await helper.fatal;
    if (fatal !== null) return { ok: false, code: 'unavailable', message: fatal };
    if (this.#helper !== helper) return EXITED;
    const id = ++this.#lastId;
    helper.child?.stdin.write(`${JSON.stringify({ id, op, ...args })}\n`);
    return new Promise((answer) => helper.pending.set(id, answer));
  }

  close(): void {
    this.#helper?.child?.stdin.end();
    this.#forget();
  }

  #forget(): void {
    this.#helper = null;
    for (const listener of this.#listeners) listener('exit');
  }

  #boot(): Helper {
    const { promise: fatal, resolve: booted } = Promise.withResolvers<string | null>();
    const helper: Helper = { fatal, pending: new Map() };
    try {
      helper.child = this.#start();
    } catch (error) {
      booted((error as Error).message);
      return helper;
    }
    const { child, pending } = helper;
    const timer = setTimeout(() => {
      booted(`the portal helper did not start in ${Math.round(this.#bootTimeoutMs / 1000)}s`);
      child.kill();
    }, this.#bootTimeoutMs);
    void fatal.then(() => clearTimeout(timer));

    child.on('error', (error) => booted(error.message));
    child.stdin.on('error', () => {}); // its end answers what was asked
    child.once('close', () => {
      booted('the portal helper could not start (python3 missing?)');
      if (this.#helper === helper) this.#forget();
      for (const answer of pending.values()) answer(EXITED);
    });
    createInterface(child.stdout).on('line', (line) => {
      const message = parseObject(line) ?? {};
      const event = textOf(message.event);
      if (event === 'ready') booted(null);
      else if (event === 'fatal') booted(textOf(message.message) ?? 'fatal');
      else if (event) for (const listener of this.#listeners) listener(event);
      else {
        pending.get(message.id)?.(message as HelperReply);
        pending.delete(message.id);
      }
    });
    return helper;
  }
}
