import { open } from 'node:fs/promises';
import { type JsonObject, listOf, objectOf, parseObject, textOf } from '../common/jsonFields.ts';

/** What a line of a CLI's session file tells of the talk. Lines with the same id are one message, written again. */
type Said = 'prompt' | { text: string; id?: string | undefined };
type TalkReader = (line: JsonObject) => Said | null;

/** A turn's tools write much more than its answer. */
const TAIL_BYTES = 4 * 1024 * 1024;

export const textsOf = (content: unknown): string =>
  textOf(content) ??
  listOf(content)
    .flatMap(({ text }) => textOf(text) ?? [])
    .join('\n');

/** What the CLI writes down of its own commands and its shell mode: the model is not asked. */
export const NO_TURN = /^<(?:command|local-command|bash)-/;

export const claudeTalk: TalkReader = ({ type, message, isMeta, isSidechain, isCompactSummary }) => {
  if ([isMeta, isSidechain, isCompactSummary].includes(true)) return null;
  const text = textsOf(objectOf(message)['content']);
  if (!text || NO_TURN.test(text)) return null;
  return type === 'user' ? 'prompt' : type === 'assistant' ? { text } : null;
};

export const codexTalk: TalkReader = ({ type, payload }) => {
  const { type: kind, role, content } = objectOf(payload);
  if (type !== 'response_item' || kind !== 'message') return null;
  return role === 'user' ? 'prompt' : role === 'assistant' ? { text: textsOf(content) } : null;
};

export const geminiTalk: TalkReader = ({ type, id, content }) => {
  const text = textsOf(content);
  if (type === 'gemini') return { text, id: textOf(id) };
  return type === 'user' && text ? 'prompt' : null;
};

/** The last lines of a session's file. */
export const lastRecords = async (path: string): Promise<JsonObject[]> => {
  const file = await open(path).catch(() => null);
  if (!file) return []; // the session has written nothing yet
  try {
    const { size } = await file.stat();
    const from = Math.max(0, size - TAIL_BYTES);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(size - from), 0, size - from, from);
    const lines = buffer.toString('utf8', 0, bytesRead).split('\n');
    return lines.map(parseObject).filter((record) => record !== null);
  } finally {
    await file.close();
  }
};

/** All that the agent has said since the last prompt. */
export const lastAnswerIn = async (path: string, read: TalkReader): Promise<string> => {
  const answer = new Map<string, string>();
  for (const said of (await lastRecords(path)).map(read)) {
    if (said === 'prompt') answer.clear();
    else if (said?.text) answer.set(said.id ?? String(answer.size), said.text);
  }
  return [...answer.values()].join('\n\n');
};

/** Claude puts long pastes between these. */
const PASTE_MARK = /<\/?pasted_content[^>]*>/g;

/** Its words alone: the CLIs wrap lines, draw boxes and lists in their own way, and join a letter with its accent. */
export const wordsOf = (text: string): string =>
  text
    .normalize('NFC')
    .replace(PASTE_MARK, '')
    .replace(/[^\p{L}\p{N}]+/gu, '');

/** Whether an agent's screen shows all of this answer. They draw only its end when it is long. */
export const showsAll = (screen: string, answer: string): boolean => {
  const shown = wordsOf(screen);
  return answer.split('\n').every((line) => shown.includes(wordsOf(line)));
};
