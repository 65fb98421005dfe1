/** The events of the Grok CLI ("streaming-json"). */
import { readUsage, remainder } from '../../cli/headless/events.ts';
import { grokFailure, unwrapUseTool } from '../../cli/headless/grok.ts';
import type { MaestroRenderer, MaestroUsage, RenderedOutput } from '../contract.ts';
import { type JsonObject, numberOf, shownOf, textOf } from '../../common/jsonFields.ts';
import { say } from '../texts.ts';
import { accumulate, createLineRenderer, EMPTY, showing } from './lineRenderer.ts';
import { NEWLINE, paint } from './palette.ts';
import { callLine, resultLine, resultText, saysNotOk } from './text.ts';
import { Prose, turnEnd } from './turns.ts';

/** How the CLI marks the tools of our own server. */
const OUR_PREFIX = /^(?:mcp__)?evu__/;

export const createGrokRenderer = (): MaestroRenderer => {
  const prose = new Prose();
  const announced = new Set<unknown>();
  /** Booked for the turn so far. The CLI tells the turn's total again at its end. */
  let counted: MaestroUsage | null = null;

  const toolCall = (event: JsonObject): RenderedOutput => {
    const id = event['toolCallId'];
    const { name, input } = unwrapUseTool(event);
    const tool = name.replace(OUR_PREFIX, '');
    // The first event of a call may not know yet which tool it is for.
    if (announced.has(id) || name === 'use_tool') return EMPTY;
    announced.add(id);
    return prose.flush(callLine(tool, input, tool !== name));
  };

  const toolResult = ({ status, rawOutput }: JsonObject): RenderedOutput => {
    if (status !== 'completed' && status !== 'failed') return EMPTY;
    const body = textOf(rawOutput) ?? (rawOutput ? JSON.stringify(rawOutput) : '');
    const failed = status === 'failed' || saysNotOk(body);
    return showing(resultLine(failed, resultText(failed, body)));
  };

  const request = (event: JsonObject): RenderedOutput => {
    const usage = readUsage(event['usage']);
    if (!usage || !Object.values(usage).some(Boolean)) return EMPTY;
    counted = accumulate(counted, usage);
    return { text: '', usage };
  };

  /** What the total holds beyond the requests that were booked. */
  const rest = (total: MaestroUsage | null) => {
    const usage = remainder(total, counted);
    if (total) counted = null;
    return usage;
  };

  return createLineRenderer((event) => {
    switch (event['type']) {
      case 'text':
        prose.add(shownOf(event['data'], ''));
        return EMPTY;
      case 'tool_call':
        return toolCall(event);
      case 'tool_call_update':
        return toolResult(event);
      case 'usage':
        return request(event);
      case 'error': {
        const message = textOf(event['message']) ?? shownOf(event['data'], 'error');
        return {
          ...prose.flush(`${paint('red', `✗ ${message}`)}${NEWLINE}`),
          usage: rest(readUsage(event['usage'])),
        };
      }
      case 'end': {
        const output = { ...prose.flush(end(event)), usage: rest(readUsage(event['usage'])) };
        counted = null;
        return output;
      }
      default:
        return EMPTY;
    }
  });
};

const end = (event: JsonObject) => {
  const usage = readUsage(event['usage']);
  const turns = numberOf(event['num_turns']);
  const reason = shownOf(event['stopReason'], '');
  const failed = grokFailure(event) !== null;
  const counts = usage ? ` · ${usage.input + usage.cacheRead} in · ${usage.output} out` : '';
  const many = turns === undefined ? '' : ` · ${say('turns', { count: turns })}`;
  return turnEnd(failed, `${counts}${many}${failed ? ` · ${reason}` : ''}`);
};
