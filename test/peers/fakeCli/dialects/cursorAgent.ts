import { randomUUID } from 'node:crypto';
import { existsSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { flag } from '../scenario.ts';
import { printLine } from '../stream.ts';
import type { ToolCall } from '../turn.ts';
import { box, type Dialect, PNG, serversInFile } from './dialect.ts';
import { addTokens, NO_TOKENS } from './streamJson.ts';

export const cursorAgent: Dialect = {
  composer: box('→ Plan, search, build anything'),
  busy: 'Generating (esc to cancel)',
  gate: [
    '⚠ Workspace Trust Required',
    '',
    '  [a] Trust this workspace',
    "  [w] Trust this workspace, but don't enable all MCP servers",
    '  [q] Quit',
    '',
  ].join('\n'),
  servers: () => serversInFile(join(homedir(), '.cursor/mcp.json')),

  stream(args) {
    const sessionId = flag(args, '--resume') ?? randomUUID();
    const model = flag(args, '--model') ?? 'auto';
    printLine({ type: 'system', subtype: 'init', session_id: sessionId, model, cwd: process.cwd() });
    const startedAt = Date.now();
    let turn = NO_TOKENS;
    let text = '';
    const say = (piece: string, fields: object) =>
      printLine({
        type: 'assistant',
        message: { role: 'assistant', content: [{ type: 'text', text: piece }] },
        session_id: sessionId,
        ...fields,
      });

    return {
      prompt: args.at(-1)!,
      tell(told) {
        switch (told.type) {
          case 'say':
            // Pieces first, and then the whole once more.
            for (const piece of told.text.match(/\S+\s*/g) ?? []) say(piece, { timestamp_ms: Date.now() });
            text = told.text;
            return say(text, { model_call_id: randomUUID() });
          case 'call':
            return printLine({
              type: 'tool_call',
              subtype: 'started',
              call_id: told.call.id,
              ...callRecord(told.call),
            });
          case 'result': {
            const result = told.ok ? { success: { content: told.text } } : { error: { message: told.text } };
            const record = callRecord(told.call, result);
            return printLine({ type: 'tool_call', subtype: 'completed', call_id: told.call.id, ...record });
          }
          case 'usage':
            turn = addTokens(turn, told.usage);
            return;
          case 'image': {
            const path = resolve(told.name);
            if (!existsSync(path)) writeFileSync(path, PNG);
            const record = { generateImageToolCall: { args: {}, result: { success: { file_path: path } } } };
            return printLine({ type: 'tool_call', subtype: 'completed', call_id: 'image', tool_call: record });
          }
          case 'end': {
            const isFine = told.how === 'done';
            const failure = told.how === 'failed' ? told.message : undefined;
            if (failure) console.error(failure);
            printLine({
              type: 'result',
              subtype: isFine ? 'success' : 'error',
              is_error: !isFine,
              duration_ms: Date.now() - startedAt,
              result: failure ?? text,
              session_id: sessionId,
              usage: {
                inputTokens: turn.inputTokens,
                outputTokens: turn.outputTokens,
                cacheReadTokens: turn.cacheRead,
                cacheWriteTokens: turn.cacheWrite,
              },
            });
          }
        }
      },
    };
  },
};

const callRecord = ({ server, tool, input }: ToolCall, result?: object) => ({
  tool_call: server
    ? { mcpToolCall: { args: { providerIdentifier: server, toolName: tool, args: input }, result } }
    : { [`${tool}ToolCall`]: { args: input, result } },
});
