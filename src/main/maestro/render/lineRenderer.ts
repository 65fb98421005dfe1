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
const CALL = /38;5;(?:44|245)m→ /g;
const RESULT = /^(\S+)  (?=[✓✗])/;

/** What became of a call stands behind it, when nothing else was shown meanwhile and no other call is open. */
const stepsOnOneLine = () => {
  let openCalls = 0;
  let isLineOpen = false;
  return (text: string): string => {
    if (!text) return text;
    const isResult = RESULT.test(text);
    const before = !isLineOpen ? '' : isResult && openCalls === 1 ? ' ' : NEWLINE;
    const placed = before + (before === ' ' ? text.replace(RESULT, '$1') : text);
    openCalls = isResult ? Math.max(0, openCalls - 1) : openCalls + (text.match(CALL)?.length ?? 0);
    const lastLine = text.slice(0, -NEWLINE.length).split(NEWLINE).at(-1)!;
    isLineOpen = !isResult && lastLine.search(CALL) >= 0;
    return isLineOpen ? placed.slice(0, -NEWLINE.length) : placed;
  };
};
