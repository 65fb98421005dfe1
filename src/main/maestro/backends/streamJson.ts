/** Runs a CLI that takes messages and tells events as JSON lines, in one process for the whole start of a mission. */
import { asUserMessage, buildBrief } from '../brief/brief.ts';
import type { MaestroExit, MaestroHandle, MaestroStartOptions } from '../contract.ts';
import { RunOutput } from '../../cli/runOutput.ts';
import { CliProcess, type Program } from '../../cli/cliProcess.ts';
import { failureOf, userMessage } from '../../cli/headless/claude.ts';
import { type JsonObject, objectOf } from '../../common/jsonFields.ts';
import { noticeLine } from '../render/notice.ts';
import { endRun } from './endRun.ts';
import { TurnEnds } from './turnEnds.ts';

interface StreamCli {
  label: string;
  program: Program;
  args: readonly string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
}

/** A turn that was interrupted is followed at once by the one that the message begins. */
const NEXT_TURN_MS = 1000;
const OWN_TOOL = /^mcp__evu__/;

const interruptMessage = (count: number) => {
  const id = `evu-interrupt-${count}-${Date.now()}`;
  return `${JSON.stringify({ type: 'control_request', request_id: id, request: { subtype: 'interrupt' } })}\n`;
};

export const startStreamCli = (cli: StreamCli, options: MaestroStartOptions): MaestroHandle => {
  const output = new RunOutput(options.onOutput);
  const { promise: done, resolve: settle } = Promise.withResolvers<MaestroExit>();
  const turnEnds = new TurnEnds(options.keepAlive, cli.label);
  let isInTurn = false;
  /** Its last turn was followed, and nothing has begun another. */
  let isResting = false;
  let isLast = false;
  let interrupts = 0;
  let hasUsedTools = false;
  /** Why the last turn has failed. */
  let failure = '';
  let restTimer: NodeJS.Timeout | undefined;
  /** The calls that run, by their ids, with the names of the tools. */
  const calls = new Map<unknown, string>();
  /** What the user has written while our tools ran: their results hand it over. */
  let unheard: string[] = [];

  const write = (text: string) => {
    clearTimeout(restTimer);
    const isWritten = cliProcess.write(userMessage(text));
    if (isWritten) [isInTurn, isResting] = [true, false];
    return isWritten;
  };

  const steer = (text: string) => {
    // The running turn ends, and the message begins the next one with all that was said before.
    if (isInTurn) cliProcess.write(interruptMessage(++interrupts));
    return write(asUserMessage(text));
  };

  const followTurn = () => {
    if (isLast) return;
    const { prompt, level, notice } = turnEnds.next(hasUsedTools, failure);
    hasUsedTools = false;
    if (prompt || level === 'warn') output.addLines(noticeLine(level, notice));
    isResting = !prompt;
    if (prompt) write(prompt);
  };

  const track = (event: JsonObject) => {
    const { type } = event;
    if (type === 'system' || type === 'assistant' || type === 'user') clearTimeout(restTimer);
    if (type === 'assistant' || type === 'user') {
      [isInTurn, isResting] = [true, false];
      if (event['parent_tool_use_id']) return; // of an agent inside the CLI
      const { content } = objectOf(event['message']);
      for (const part of Array.isArray(content) ? content.map(objectOf) : []) {
        if (part['type'] === 'tool_use') calls.set(part['id'], String(part['name']));
        if (part['type'] === 'tool_result') calls.delete(part['tool_use_id']);
      }
      hasUsedTools ||= calls.size > 0;
    } else if (type === 'result') {
      isInTurn = false;
      failure = event['is_error'] === true ? failureOf(event) : '';
      calls.clear();
      restTimer = setTimeout(followTurn, NEXT_TURN_MS).unref();
    }
    if (calls.size === 0) for (const text of unheard.splice(0)) steer(text); // the results had left before
  };

  const cliProcess = new CliProcess({
    ...cli,
    input: 'open',
    output,
    onEvent: track,
    onEnd(end) {
      clearTimeout(restTimer);
      settle(endRun(end, output));
    },
  });
  write(buildBrief(options));

  return {
    done,
    send(text) {
      if (isLast) return false;
      turnEnds.userHasWritten();
      // An interrupt would lose what the call has done: the pane that it opened, or whether it merged.
      const willHear = calls.size > 0 && calls.values().every((name) => OWN_TOOL.test(name));
      if (!willHear) return steer(text);
      unheard.push(text);
      return true;
    },
    hasUnheard: () => unheard.length > 0,
    takeUnheard: () => unheard.splice(0),
    isResting: () => isResting,
    heed() {
      const news = isResting && !isLast && turnEnds.news();
      if (!news) return;
      output.addLines(noticeLine(news.level, news.notice));
      write(news.prompt);
    },
    endInput() {
      isLast = true;
      cliProcess.endInput();
    },
    stop() {
      isLast = true;
      cliProcess.stop();
    },
  };
};
