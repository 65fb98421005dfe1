/** Shortens what a maestro's pane shows. */
import { describeInput, shorten } from '../../cli/headless/events.ts';
import { listOf, objectOf, textOf } from '../../common/jsonFields.ts';
import { NEWLINE, paint } from './palette.ts';
import { outcomeText, stepText } from './steps.ts';

/** A text on several lines, as a terminal takes it; the pane wraps them. */
export const linesOf = (text: string): string => text.split('\n').join(NEWLINE);

export const firstLine = (text: string): string => {
  const outcome = outcomeText(text);
  if (outcome !== null) return shorten(outcome.replace(/\s+/g, ' '), 300);
  const line = text.split('\n').find((candidate) => candidate.trim()) ?? '';
  // Our tools answer with JSON on many lines, of which the first says nothing.
  return shorten(/^\s*[[{]\s*$/.test(line) ? text.trim().replace(/\s*\n\s*/g, ' ') : line, 110);
};

/** What a call's result shows. The data of a success is for the agent. */
export const resultText = (failed: boolean, body: string): string =>
  !failed && /^\s*(?:\{\s*["}]|\[\s*[[{"\]])/.test(body) && outcomeText(body) === null ? '' : firstLine(body);

/** What an MCP tool has answered, as text. */
export const mcpResultText = (result: unknown): string => {
  if (typeof result === 'string') return result;
  const texts = listOf(objectOf(result)['content']).flatMap(({ text }) => textOf(text) ?? []);
  return texts.length > 0 ? texts.join('\n') : JSON.stringify(result ?? '');
};

export const proseText = (text: string): string => `${paint('white', linesOf(text))}${NEWLINE}${NEWLINE}`;

/** What the CLIs' own tools look at. */
const OBJECTS = ['file_path', 'absolute_path', 'pattern', 'query', 'url', 'path'];

const describe = (input: unknown): string => {
  const object = OBJECTS.map((name) => objectOf(input)[name]).find((value) => typeof value === 'string');
  if (object === undefined) return describeInput(input);
  return object.length > 60 ? `…${object.slice(-60)}` : object; // the end of a long path names the file
};

/** `isOurs`: a tool of our own server. */
export const callText = (tool: string, input: unknown, isOurs: boolean): string =>
  isOurs ? stepText(tool, input) : `${tool}(${describe(input)})`;
export const callLine = (tool: string, input: unknown, isOurs: boolean): string =>
  `${paint(isOurs ? 'cyan' : 'dim', `→ ${callText(tool, input, isOurs)}`)}${NEWLINE}`;

export const resultLine = (failed: boolean, text: string): string =>
  `${paint(failed ? 'red' : 'green', failed ? '  ✗' : '  ✓')}${text && ` ${paint('dim', text)}`}${NEWLINE}`;

/** Our tools answer a refusal with these words; the CLIs count such a call as a success. */
export const saysNotOk = (body: string): boolean => /"ok": ?false/.test(body);
