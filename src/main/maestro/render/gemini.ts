/** The events of the Gemini CLI ("stream-json"). */
import { geminiUsage } from '../../cli/headless/gemini.ts';
import type { MaestroRenderer, RenderedOutput } from '../contract.ts';
import { countOf, isObject, type JsonObject, objectOf, shownOf, textOf } from '../../common/jsonFields.ts';
import { Calls } from './calls.ts';
import { createLineRenderer, EMPTY, showing } from './lineRenderer.ts';
import { USAGE } from './notice.ts';
import { NEWLINE, paint } from './palette.ts';
import { resultText, saysNotOk } from './text.ts';
import { UsageSource } from './usageSource.ts';
import { Prose, sessionStart, turnEnd } from './turns.ts';

/** How the CLI marks the tools of our own server. */
const OUR_PREFIX = /^mcp_evu_(?:evu_)?/;

/** Printed at the start of the CLI, which is that of each turn. */
const STARTUP_NOISE =
  /^(?:YOLO mode is enabled|Ripgrep is not available|Warning: (?:256-color|tools\.exclude)|Blocked dangerous environment variable override for MCP server 'evu')/;

export const createGeminiRenderer = (): MaestroRenderer => {
  const prose = new Prose();
  const calls = new Calls();
  const usageSource = new UsageSource();

  const message = ({ role, content, delta }: JsonObject): RenderedOutput => {
    if (role !== 'assistant') return EMPTY;
    prose.add(shownOf(content, ''));
    return delta === true ? EMPTY : prose.flush();
  };

  const toolCall = (event: JsonObject): RenderedOutput => {
    const name = shownOf(event['tool_name'], 'tool');
    const tool = name.replace(OUR_PREFIX, '');
    return prose.flush(calls.begin(event['tool_id'], tool, event['parameters'], tool !== name));
  };

  return createLineRenderer((event) => {
    switch (event['type']) {
      case USAGE:
        return { text: '', usage: usageSource.request(event) };
      case 'init':
        usageSource.processStarted();
        return showing(sessionStart('gemini', event));
      case 'message':
        return message(event);
      case 'tool_use':
        return toolCall(event);
      case 'tool_result': {
        const body = textOf(event['output']) ?? shownOf(objectOf(event['error'])['message'], '');
        const failed = event['status'] === 'error' || saysNotOk(body);
        return showing(calls.end(event['tool_id'], failed, resultText(failed, body)));
      }
      case 'error': {
        const colour = event['severity'] === 'warning' ? 'amber' : 'red';
        return prose.flush(`${paint(colour, `✗ ${shownOf(event['message'], 'error')}`)}${NEWLINE}`);
      }
      case 'result':
        calls.turnEnded();
        return {
          ...prose.flush(turnEnd(event['status'] === 'error', endDetails(event))),
          usage: usageSource.turnTotal(geminiUsage(event['stats'])),
        };
      default:
        return EMPTY;
    }
  }, STARTUP_NOISE);
};

const endDetails = ({ stats, error }: JsonObject) => {
  const { input_tokens: input, output_tokens: output, tool_calls: tools } = objectOf(stats);
  const counts = ` · ${countOf(input)} in · ${countOf(output)} out · ${countOf(tools)} tools`;
  return `${isObject(stats) ? counts : ''}${isObject(error) ? ` · ${shownOf(error['message'], '')}` : ''}`;
};
