/** Runs a CLI that takes messages and tells events as JSON lines, in one process for the whole start of a mission. */
import { join } from 'node:path';
import { buildBrief, MID_MISSION_MARKER } from '../brief/brief.ts';
import type { MaestroExit, MaestroHandle, MaestroStartOptions } from '../contract.ts';
import { RunOutput } from '../../cli/runOutput.ts';
import { CliProcess, type Program } from '../../cli/cliProcess.ts';
import { endRun } from './endRun.ts';

/** Holds the standing instructions, in the run's private folder. */
export const MAESTRO_PROMPT_FILE = 'system-prompt.md';
export const promptPath = (configDir: string): string => join(configDir, MAESTRO_PROMPT_FILE);

interface StreamCli {
  program: Program;
  args: readonly string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
}

const toLine = (message: object) => `${JSON.stringify(message)}\n`;

export const userMessage = (text: string): string =>
  toLine({ type: 'user', message: { role: 'user', content: [{ type: 'text', text }] } });

const interruptMessage = (count: number) =>
  toLine({
    type: 'control_request',
    request_id: `evu-interrupt-${count}-${Date.now()}`,
    request: { subtype: 'interrupt' },
  });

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
      return say(`${MID_MISSION_MARKER} ${text}`);
    },
    endInput: () => cliProcess.endInput(),
    stop: () => cliProcess.stop(),
  };
};
