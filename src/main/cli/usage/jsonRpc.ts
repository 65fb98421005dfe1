import { spawn } from 'node:child_process';
import { lineSplitter } from '@halvek/shared/lines';
import { objectOf, parseObject } from '../../common/jsonFields.ts';
import { forgetGroup, killTree, signalGroup, trackGroup } from '../../common/processGroup.ts';
import { commandFor } from '../../common/program.ts';

interface JsonRpcClient {
  /** Answers the result, or fails with a sentence. */
  request(method: string, params?: object): Promise<unknown>;
  /** Ends the program. */
  close(reason?: string): void;
}

/** Talks with Codex's app-server, one JSON object on each line. After `timeoutMs` it is closed, whatever it does. */
export const spawnJsonRpcClient = async (
  bin: string,
  args: readonly string[],
  timeoutMs: number,
): Promise<JsonRpcClient> => {
  const command = await commandFor(bin, args);
  const child = spawn(command.file, command.args, {
    windowsVerbatimArguments: command.verbatim,
    windowsHide: true,
    detached: process.platform !== 'win32', // a group of its own: npm installs a wrapper
  });
  const { pid } = child;
  if (pid) trackGroup(pid);

  const pending = new Map<unknown, PromiseWithResolvers<unknown>>();
  let lastId = 0;
  let closed = false;
  const close = (reason = 'codex app-server connection closed') => {
    if (closed) return;
    closed = true;
    clearTimeout(timer);
    for (const { reject } of pending.values()) reject(new Error(reason));
    pending.clear();
    if (pid) killTree(pid);
  };
  const timer = setTimeout(() => close(`codex app-server timed out after ${timeoutMs}ms`), timeoutMs).unref();

  const settle = (line: string) => {
    const answer = parseObject(line);
    if (!answer) return; // a log line
    const { id, error, result } = answer;
    const request = pending.get(id);
    if (!request) return;
    pending.delete(id);
    if (!error) return request.resolve(result);
    const { code, message } = objectOf(error);
    request.reject(new Error(`codex app-server error ${String(code)}: ${String(message)}`));
  };
  child.stdout.setEncoding('utf8').on('data', lineSplitter(settle));
  child.stderr.resume();
  for (const stream of child.stdio) stream?.on('error', () => {}); // the program's end tells what matters
  child.once('error', (error) => close(`Could not start codex app-server: ${error.message}`));
  child.once('exit', () => {
    if (pid && !signalGroup(pid, 0)) forgetGroup(pid);
    close('codex app-server exited');
  });

  return {
    request(method, params = {}) {
      if (closed) return Promise.reject(new Error('codex app-server connection is closed'));
      const id = ++lastId;
      const answer = Promise.withResolvers<unknown>();
      pending.set(id, answer);
      child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id, method, params })}\n`);
      return answer.promise;
    },
    close,
  };
};
