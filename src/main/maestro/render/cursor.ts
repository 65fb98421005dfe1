/** The events of the Cursor CLI ("stream-json"). */
import { assistantText, cursorFailed, cursorUsage, describeToolCall } from '../../cli/headless/cursor.ts';
import type { MaestroRenderer, RenderedOutput } from '../contract.ts';
import { isObject, type JsonObject, listOf, numberOf, objectOf, shownOf, textOf } from '../../common/jsonFields.ts';
import { say } from '../texts.ts';
import { createLineRenderer, EMPTY, showing } from './lineRenderer.ts';
import { callLine, firstLine, resultLine, resultText, saysNotOk } from './text.ts';
import { Prose, sessionStart, turnEnd } from './turns.ts';

/** How the CLI marks the tools of our own server. */
const OUR_PREFIX = /^(?:mcp[_-])?evu[_:-]+/;

export const createCursorRenderer = (): MaestroRenderer => {
  const prose = new Prose();
  let cameInPieces = false;

  /** A message comes in pieces, and once more as a whole. */
  const assistant = (event: JsonObject): RenderedOutput => {
    const isRepeated = typeof event['model_call_id'] === 'string';
    if (!isRepeated && typeof event['timestamp_ms'] === 'number') {
      prose.add(assistantText(event));
      cameInPieces = true;
      return EMPTY;
    }
    if (!isRepeated && !cameInPieces) prose.add(assistantText(event));
    return flush();
  };

  const flush = (next?: string) => {
    cameInPieces = false;
    return prose.flush(next);
  };

  const toolCall = (event: JsonObject): RenderedOutput => {
    const { name, input, result } = describeToolCall(event['tool_call']);
    if (event['subtype'] === 'started') {
      const tool = name.replace(OUR_PREFIX, '');
      return flush(callLine(tool, input, tool !== name));
    }
    if (event['subtype'] !== 'completed') return EMPTY;
    const failed = resultFailed(result);
    return showing(resultLine(failed, resultText(failed, resultBody(result)) || (failed ? say('error') : '')));
  };

  const turnEnded = (event: JsonObject): RenderedOutput => {
    const failed = cursorFailed(event);
    const duration = numberOf(event['duration_ms']);
    const result = textOf(event['result']);
    const details = [
      ...(duration === undefined ? [] : [` · ${(duration / 1000).toFixed(1)}s`]),
      ...(failed && result !== undefined ? [` · ${firstLine(result)}`] : []),
    ];
    return { ...flush(turnEnd(failed, details.join(''))), usage: cursorUsage(event['usage']) };
  };

  return createLineRenderer((event) => {
    switch (event['type']) {
      case 'system':
        return event['subtype'] === 'init' ? showing(sessionStart('cursor', event)) : EMPTY;
      case 'assistant':
        return assistant(event);
      case 'tool_call':
        return toolCall(event);
      case 'result':
        return turnEnded(event);
      default:
        return EMPTY;
    }
  });
};

export const resultFailed = (result: unknown): boolean =>
  isObject(result) &&
  ('error' in result || 'rejected' in result || result['isError'] === true || saysNotOk(resultBody(result)));

const BODY_FIELDS = ['content', 'message', 'errorMessage', 'error', 'output'];

export const resultBody = (result: unknown): string => {
  const { success, error, rejected } = objectOf(result);
  const inner = success ?? error ?? rejected ?? result;
  if (inner === undefined || inner === null) return '';
  if (typeof inner === 'string') return inner;
  for (const field of BODY_FIELDS) {
    const value = objectOf(inner)[field];
    const body = textOf(value) ?? listOf(value).map(partText).join('');
    if (body || value === '') return body;
  }
  return JSON.stringify(inner);
};

const partText = ({ text }: JsonObject) => textOf(text) ?? shownOf(objectOf(text)['text'], '');
