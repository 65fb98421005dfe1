import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { flag } from '../scenario.ts';
import { printLine } from '../stream.ts';
import { box, type Dialect, PNG } from './dialect.ts';
import { addTokens, NO_TOKENS, usageFields } from './streamJson.ts';
import { serversInToml } from './toml.ts';

const home = () => process.env.GROK_HOME || join(homedir(), '.grok');

export const grok: Dialect = {
  composer: box('What next?'),
  busy: 'Working (esc to interrupt)',
  gate: 'Do you trust the contents of this directory?\n\n  y  Yes, proceed\n  n  No, quit\n',
  servers: () => serversInToml(readText(join(home(), 'config.toml'))),

  stream(args) {
    const sessionId = flag(args, '--resume') ?? randomUUID();
    let total = NO_TOKENS;
    return {
      prompt: flag(args, '-p')!,
      tell(told) {
        switch (told.type) {
          case 'say':
            for (const data of told.text.match(/\S+\s*/g) ?? []) printLine({ type: 'text', data });
            return;
          case 'call': {
            const { id, server, tool, input } = told.call;
            // Tools of servers are reached through one of its own.
            const call = server
              ? {
                  toolName: 'use_tool',
                  rawInput: { tool_name: `${server}__${tool}`, tool_input: JSON.stringify(input) },
                }
              : { toolName: tool, rawInput: input };
            return printLine({ type: 'tool_call', toolCallId: id, ...call });
          }
          case 'result': {
            const status = told.ok ? 'completed' : 'failed';
            return printLine({ type: 'tool_call_update', toolCallId: told.call.id, status, rawOutput: told.text });
          }
          case 'usage':
            total = addTokens(total, told.usage);
            return printLine({ type: 'usage', usage: usageFields(told.usage) });
          case 'image': {
            const folder = join(home(), 'sessions', sessionId, 'images');
            mkdirSync(folder, { recursive: true });
            const path = join(folder, told.name);
            writeFileSync(path, PNG);
            const rawOutput = { message: `Saved to ${path}` };
            return printLine({ type: 'tool_call_update', toolCallId: 'image', status: 'completed', rawOutput });
          }
          case 'end': {
            if (told.how === 'failed') printLine({ type: 'error', message: told.message });
            const stopReason = { done: 'end_turn', interrupted: 'cancelled', failed: 'error' }[told.how];
            printLine({ type: 'end', sessionId, stopReason, num_turns: 1, usage: usageFields(total) });
          }
        }
      },
    };
  },
};

const readText = (path: string) => {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
};
