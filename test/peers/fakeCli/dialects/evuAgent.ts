import { appendFileSync } from 'node:fs';
import type { McpServer } from '../mcp.ts';
import { flag } from '../scenario.ts';
import type { Tell } from '../turn.ts';
import { box, type Dialect, objectInFile } from './dialect.ts';
import { tellStreamJson } from './streamJson.ts';

const CREDITS_PER_1000_TOKENS = 2;

interface Entry {
  command?: [string, ...string[]];
  environment?: Record<string, string>;
  url?: string;
  headers?: Record<string, string>;
}

export const evuAgent: Dialect = {
  composer: box('❯ '),
  busy: 'Thinking (esc to interrupt)',

  servers: (args) =>
    Object.fromEntries(
      Object.entries(objectInFile<Entry>(flag(args, '--mcp-config'), 'mcp')).map(
        ([name, { command, environment = {}, url, headers = {} }]): [string, McpServer] => {
          const [program = '', ...rest] = command ?? [];
          return [name, url ? { url, headers } : { command: program, args: rest, env: environment }];
        },
      ),
    ),

  files: writeEvents,
  stream: (args) => ({
    takesMessages: true,
    tell: tellStreamJson(args, { model: flag(args, '--model') ?? 'evu-max', credits: CREDITS_PER_1000_TOKENS }),
  }),
};

function writeEvents(args: readonly string[]): Tell {
  const path = flag(args, '--evu-events');
  const write = (event: string, fields: object = {}) => {
    if (path) appendFileSync(path, `${JSON.stringify({ event, ...fields })}\n`);
  };
  write('session_start');
  return (told) => {
    switch (told.type) {
      case 'turn':
        return write('turn_start');
      case 'call':
        return write('tool_start', { tool: told.call.tool, detail: Object.values(told.call.input).join(' ') });
      case 'usage': {
        const { inputTokens: input, outputTokens: output, cacheRead, cacheWrite } = told.usage;
        const credits = ((input + output) * CREDITS_PER_1000_TOKENS) / 1000;
        const contextTokens = input + cacheRead + cacheWrite;
        return write('usage', { input, output, cacheRead, cacheWrite, credits, contextTokens });
      }
      case 'end':
        if (told.how === 'failed') write('error', { code: 'TURN_FAILED', message: told.message });
        write('turn_end');
    }
  };
}
