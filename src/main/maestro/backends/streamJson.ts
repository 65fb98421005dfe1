/** Runs a CLI that takes messages and tells events as JSON lines, in one process for the whole start of a mission. */
import { asUserMessage, buildBrief } from '../brief/brief.ts';
import type { MaestroExit, MaestroHandle, MaestroStartOptions } from '../contract.ts';
import { RunOutput } from '../../cli/runOutput.ts';
import { CliProcess, type Program } from '../../cli/cliProcess.ts';
import { userMessage } from '../../cli/headless/claude.ts';
import { endRun } from './endRun.ts';

interface StreamCli {
  program: Program;
  args: readonly string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
}

const interruptMessage = (count: number) => {
  const id = `evu-interrupt-${count}-${Date.now()}`;
  return `${JSON.stringify({ type: 'control_request', request_id: id, request: { subtype: 'interrupt' } })}\n`;
};

export const startStreamCli = (cli: StreamCli, options: MaestroStartOptions): MaestroHandle => {
  const output = new RunOutput(options.onOutput);
  const { promise: done, resolve: settle } = Promise.withResolvers<MaestroExit>();
  let isInTurn = false;
  let interrupts = 0;

  const cliProcess = new CliProcess({
    ...cli,
    input: 'open',
    output,
    onEvent({ type }) {
      if (type === 'assistant' || type === 'user') isInTurn = true;
      else if (type === 'result') isInTurn = false;
    },
    onEnd: (end) => settle(endRun(end, output)),
  });

  const say = (text: string) => {
    const isWritten = cliProcess.write(userMessage(text));
    if (isWritten) isInTurn = true;
    return isWritten;
  };
  say(buildBrief(options));

  return {
    done,
    send(text) {
      // The running turn ends, and the message begins the next one with all that was said before.
      if (isInTurn) cliProcess.write(interruptMessage(++interrupts));
      return say(asUserMessage(text));
    },
    hasUnheard: () => false,
    takeUnheard: () => [],
    endInput: () => cliProcess.endInput(),
    stop: () => cliProcess.stop(),
  };
};
