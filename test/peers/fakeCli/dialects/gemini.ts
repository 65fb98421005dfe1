import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { flag } from '../scenario.ts';
import { printLine } from '../stream.ts';
import { box, type Dialect, serversInFile } from './dialect.ts';
import { addTokens, NO_TOKENS } from './streamJson.ts';

export const gemini: Dialect = {
  composer: box('> Type your message or @path/to/file'),
  busy: 'Thinking (esc to cancel)',
  menu: { pointer: '●' },
  servers: () => serversInFile(join(process.env.GEMINI_CLI_HOME || homedir(), '.gemini/settings.json')),

  stream(args) {
    if (process.env.GEMINI_CLI_TRUST_WORKSPACE !== 'true') {
      console.error('Gemini CLI is not running in a trusted directory.');
      process.exit(55);
    }
    const model = flag(args, '-m', '--model') ?? 'gemini-3.1-pro-preview';
    const sessionId = flag(args, '--resume') ?? randomUUID();
    printLine({ type: 'init', session_id: sessionId, model });
    let turn = NO_TOKENS;
    let calls = 0;
    return {
      prompt: flag(args, '-p'),
      ownNames: { ask_user: 'evu_ask_user' },
      tell(told) {
        switch (told.type) {
          case 'say':
            for (const content of told.text.match(/\S+\s*/g) ?? []) {
              printLine({ type: 'message', role: 'assistant', content, delta: true });
            }
            return;
          case 'call': {
            calls++;
            const { id, server, tool, input } = told.call;
            const name = server ? `mcp_${server}_${tool}` : tool;
            return printLine({ type: 'tool_use', tool_id: id, tool_name: name, parameters: input });
          }
          case 'result': {
            const outcome = told.ok ? { output: told.text } : { error: { message: told.text } };
            const status = told.ok ? 'success' : 'error';
            return printLine({ type: 'tool_result', tool_id: told.call.id, status, ...outcome });
          }
          case 'usage':
            turn = addTokens(turn, told.usage);
            return;
          case 'end': {
            const stats = {
              input: turn.inputTokens,
              input_tokens: turn.inputTokens + turn.cacheRead,
              output_tokens: turn.outputTokens,
              cached: turn.cacheRead,
              tool_calls: calls,
            };
            if (told.how !== 'failed') return printLine({ type: 'result', status: 'success', stats });
            printLine({ type: 'error', severity: 'error', message: told.message });
            printLine({ type: 'result', status: 'error', error: { message: told.message }, stats });
          }
        }
      },
    };
  },
};
