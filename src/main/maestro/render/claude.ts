/** The events of Claude Code and of the agent CLIs that speak like it. */
import type { MaestroRenderer, RenderedOutput } from '../contract.ts';
import { type JsonObject, listOf, numberOf, objectOf, shownOf, textOf } from '../../common/jsonFields.ts';
import { say } from '../texts.ts';
import { Calls } from './calls.ts';
import { ClaudeUsage } from './claudeUsage.ts';
import { createLineRenderer, EMPTY, showing } from './lineRenderer.ts';
import { NEWLINE, paint } from './palette.ts';
import { mcpResultText, proseText, resultText, saysNotOk } from './text.ts';

export const createClaudeRenderer = ({ label = 'maestro', pricedByInit = true } = {}): MaestroRenderer => {
  const tokens = new ClaudeUsage();
  const calls = new Calls();
  let hasStarted = false;
  return createLineRenderer((event) => {
    const usage = tokens.read(event);
    // The one process says so at the start of each turn.
    const isNextTurn = event['subtype'] === 'init' && hasStarted;
    hasStarted ||= event['subtype'] === 'init';
    return {
      ...(isNextTurn ? EMPTY : renderEvent(event, label, calls)),
      usage: usage && !pricedByInit ? { ...usage, model: undefined, correction: undefined } : usage,
    };
  });
};

const renderEvent = (event: JsonObject, label: string, calls: Calls): RenderedOutput => {
  const message = objectOf(event['message']);
  switch (event['type']) {
    case 'system':
      return event['subtype'] === 'init' ? showing(started(event, label)) : EMPTY;
    case 'assistant':
      return assistant(message, calls);
    case 'user':
      return showing(
        listOf(message['content'])
          .filter(isToolResult)
          .map((result) => toolResult(result, calls))
          .join(''),
      );
    case 'result':
      calls.turnEnded();
      return showing(turnEnd(event));
    default:
      return EMPTY;
  }
};

const started = (event: JsonObject, label: string) => {
  const tools = Array.isArray(event['tools']) ? event['tools'].length : 0;
  const servers = listOf(event['mcp_servers']).map(({ name, status }) => `${shownOf(name)}:${shownOf(status)}`);
  const details = `· ${tools} tools · mcp: ${servers.join(' ') || say('noServer')}`;
  return `${paint('amber', say('agentStarted', { label }))} ${paint('dim', details)}${NEWLINE}${NEWLINE}`;
};

const assistant = ({ content }: JsonObject, calls: Calls): RenderedOutput => {
  let text = '';
  const prose: string[] = [];
  for (const block of listOf(content)) {
    const written = textOf(block['text']) ?? '';
    if (block['type'] === 'text' && written.trim()) {
      text += proseText(written);
      prose.push(written.trim());
    } else if (block['type'] === 'tool_use') {
      text += toolCall(block, calls);
    }
  }
  return {
    text,
    usage: null,
    ...(prose.length > 0 && { say: [prose.join('\n\n')] }),
  };
};

const OUR_PREFIX = 'mcp__evu__';

const toolCall = ({ id, name, input }: JsonObject, calls: Calls) => {
  const tool = textOf(name) ?? 'tool';
  const isOurs = tool.startsWith(OUR_PREFIX);
  return calls.begin(id, isOurs ? tool.slice(OUR_PREFIX.length) : tool, input, isOurs);
};

const isToolResult = ({ type }: JsonObject) => type === 'tool_result';

const toolResult = ({ tool_use_id: id, content, is_error: isError }: JsonObject, calls: Calls) => {
  const body = textOf(content) ?? mcpResultText({ content });
  const failed = isError === true || saysNotOk(body);
  return calls.end(id, failed, resultText(failed, body));
};

const turnEnd = ({ num_turns: turns, total_cost_usd: cost }: JsonObject) => {
  const usd = numberOf(cost);
  const told = usd === undefined ? '' : ` · $${usd.toFixed(4)} (${say('toldByCli')})`;
  return `${NEWLINE}${paint('amber', say('turnDone'))} ${paint('dim', `· ${say('turns', { count: shownOf(turns) })}${told}`)}${NEWLINE}`;
};
