/** Renders a CLI's output, one JSON event on each line, for the maestro's pane, the costs and the mission's chat. */
import { lineSplitter } from '@halvek/shared/lines';
import { addUsage } from '../../cli/headless/events.ts';
import type { MaestroRenderer, MaestroUsage, RenderedOutput } from '../contract.ts';
import { isObject, type JsonObject } from '../../common/jsonFields.ts';
import { NOTICE, renderNotice } from './notice.ts';
import { NEWLINE, paint } from './palette.ts';

export const EMPTY: RenderedOutput = { text: '', usage: null };
export const showing = (text: string): RenderedOutput => ({ text, usage: null });

/** The sum is a rest only when both are. */
export const accumulate = (a: MaestroUsage | null, b: MaestroUsage): MaestroUsage =>
  a ? { ...(a.isRest ? b : a), ...addUsage(a, b), ...corrected(a, b) } : b;

const corrected = ({ correction: a }: MaestroUsage, { correction: b }: MaestroUsage) =>
  (a ?? b) === undefined ? {} : { correction: (a ?? 0) + (b ?? 0) };

const join = (a: RenderedOutput, b: RenderedOutput): RenderedOutput => {
  const say = [...(a.say ?? []), ...(b.say ?? [])];
  return {
    text: a.text + b.text,
    usage: b.usage ? accumulate(a.usage, b.usage) : a.usage,
    ...(say.length > 0 && { say }),
  };
};

/** `noise`: lines beside the events that tell the person nothing. */
export const createLineRenderer = (
  renderEvent: (event: JsonObject) => RenderedOutput,
  noise?: RegExp,
): MaestroRenderer => {
  const renderLine = (line: string): RenderedOutput => {
    if (!line.trim() || noise?.test(line)) return EMPTY;
    let event: unknown;
    try {
      event = JSON.parse(line);
    } catch {
      return showing(`${paint('dim', line)}${NEWLINE}`);
    }
    if (!isObject(event)) return EMPTY;
    return event['type'] === NOTICE ? showing(renderNotice(event)) : renderEvent(event);
  };

  let result = EMPTY;
  const place = stepsOnOneLine();
  const read = lineSplitter((line) => {
    const output = renderLine(line);
    result = join(result, { ...output, text: place(output.text) });
  });
  return {
    render(chunk) {
      result = EMPTY;
      read(chunk);
      return result;
    },
  };
};

/** In the colours of a call that will have a result. */
const CALL = /^\S+38;5;(?:44|245)m→ /;
const RESULT = /^(\S+38;5;(?:41|203)m)  (?=[✓✗])/;
const BARE_TICK = /^\S+38;5;41m  ✓\S*\r\n$/;

/**
 * What became of a call stands behind it, when nothing else was shown meanwhile and no other call is open. Of calls that
 * were made together, one tick tells that the last has ended: a row of ticks would tell of none.
 */
const stepsOnOneLine = () => {
  let openCalls = 0;
  let isLineOpen = false;
  let haveEnded = false;
  const placeLine = (line: string): string => {
    const isCall = CALL.test(line);
    const isResult = RESULT.test(line);
    if (isCall && haveEnded) openCalls = 0; // what was broken off never ends
    if (isCall) openCalls++;
    haveEnded = isResult || (haveEnded && !isCall);
    if (isResult && openCalls > 1 && BARE_TICK.test(line)) {
      openCalls--;
      return '';
    }
    const isBehind = isLineOpen && isResult && openCalls === 1;
    const before = isBehind ? ' ' : isLineOpen ? NEWLINE : '';
    if (isResult) openCalls = Math.max(0, openCalls - 1);
    isLineOpen = isCall;
    return before + (isBehind ? line.replace(RESULT, '$1') : isCall ? line.slice(0, -NEWLINE.length) : line);
  };
  return (text: string): string =>
    text
      ? text
          .split(/(?<=\r\n)/)
          .map(placeLine)
          .join('')
      : '';
};
