/** The events of Claude Code, which our own agent CLI speaks as well. */
import { randomUUID } from 'node:crypto';
import { computeUsd, type TokenCounts } from '@halvek/shared/domain/pricing';
import { flag } from '../scenario.ts';
import { printLine } from '../stream.ts';
import type { Tell, ToolCall } from '../turn.ts';

export const NO_TOKENS: TokenCounts = { inputTokens: 0, outputTokens: 0, cacheRead: 0, cacheWrite: 0 };

export const addTokens = (a: TokenCounts, b: TokenCounts): TokenCounts => ({
  inputTokens: a.inputTokens + b.inputTokens,
  outputTokens: a.outputTokens + b.outputTokens,
  cacheRead: a.cacheRead + b.cacheRead,
  cacheWrite: a.cacheWrite + b.cacheWrite,
});

export const usageFields = (usage: TokenCounts) => ({
  input_tokens: usage.inputTokens,
  output_tokens: usage.outputTokens,
  cache_read_input_tokens: usage.cacheRead,
  cache_creation_input_tokens: usage.cacheWrite,
});

export const toolUseBlock = ({ id, server, tool, input }: ToolCall) => ({
  type: 'tool_use',
  id,
  name: server ? `mcp__${server}__${tool}` : tool,
  input,
});

const NO_THOUGHT = { type: 'thinking', thinking: '' };

interface Options {
  model: string;
  /** What a thousand tokens cost, where credits are counted in place of dollars. */
  credits?: number;
}

export const tellStreamJson = (args: readonly string[], { model, credits }: Options): Tell => {
  const sessionId = flag(args, '--session-id', '--resume') ?? randomUUID();
  const budget = Number(flag(args, '--max-budget-usd') ?? Infinity);
  const isOneObject = flag(args, '--output-format') === 'json';
  const print = (event: object) => {
    if (!isOneObject) printLine({ ...event, session_id: sessionId });
  };
  const printMessage = (content: object[], usage?: TokenCounts, fields: object = {}) => {
    const message = {
      id: `msg_${randomUUID()}`,
      role: 'assistant',
      model,
      ...(usage && { usage: usageFields(usage) }),
    };
    for (const block of content) print({ type: 'assistant', message: { ...message, content: [block], ...fields } });
  };
  const printInit = () =>
    print({ type: 'system', subtype: 'init', model, cwd: process.cwd(), tools: [], mcp_servers: [] });
  const isClaude = credits === undefined;
  if (!isClaude) printInit();

  let total = NO_TOKENS; // the reported cost is that of the whole process
  let turn = NO_TOKENS;
  let text = '';
  let startedAt = 0;

  return (told) => {
    switch (told.type) {
      case 'turn':
        turn = NO_TOKENS;
        text = '';
        startedAt = Date.now();
        if (isClaude) printInit();
        return;
      case 'think':
        return printMessage([{ type: 'thinking', thinking: told.text }]);
      case 'say':
        text = told.text;
        if (args.includes('--include-partial-messages')) {
          for (const piece of text.match(/\S+\s*/g) ?? []) {
            const delta = { type: 'text_delta', text: piece };
            print({ type: 'stream_event', event: { type: 'content_block_delta', index: 0, delta } });
          }
        }
        return printMessage([{ type: 'text', text }]);
      case 'call':
        return printMessage([toolUseBlock(told.call)]);
      case 'result': {
        const content = [{ type: 'text', text: told.text }];
        const block = { type: 'tool_result', tool_use_id: told.call.id, is_error: !told.ok, content };
        return print({ type: 'user', message: { role: 'user', content: [block] } });
      }
      case 'usage':
        turn = addTokens(turn, told.usage);
        total = addTokens(total, told.usage);
        if (!isClaude) return printMessage([NO_THOUGHT], told.usage);
        // Each block repeats the counts from the start of the response.
        return printMessage([NO_THOUGHT, NO_THOUGHT], {
          ...told.usage,
          outputTokens: Math.min(1, told.usage.outputTokens),
        });
      case 'end': {
        const usd = computeUsd(model, total);
        const failure = told.how === 'failed' ? told.message : undefined;
        // The service's refusal comes as an answer, and its turn ends as a "success".
        const status = isClaude ? Number(/^API Error: (\d{3})/.exec(failure ?? '')?.[1]) : 0;
        if (status) printMessage([{ type: 'text', text: failure }], NO_TOKENS, { model: '<synthetic>' });
        else if (failure) console.error(failure);
        const isFine = told.how === 'done' && usd <= budget;
        printLine({
          type: 'result',
          subtype: isFine || status ? 'success' : usd > budget ? 'error_max_budget_usd' : 'error_during_execution',
          is_error: !isFine,
          ...(status && { api_error_status: status }),
          num_turns: 1,
          duration_ms: Date.now() - startedAt,
          result: failure ?? text,
          usage: usageFields(turn),
          ...(credits === undefined
            ? { total_cost_usd: usd }
            : { credits: ((turn.inputTokens + turn.outputTokens) * credits) / 1000 }),
          session_id: sessionId,
        });
      }
    }
  };
};
