/**
 * Puts a pane's earlier output and what it prints now together, without a doubled or lost character. Every live chunk
 * tells its offset: how much the pane had printed before it.
 */

/** The most of earlier output that a new terminal shows. */
export const INITIAL_REPLAY_CAP = 200_000;

export interface OutputChunk {
  text: string;
  /** Absent for lines of our own, which belong after what is there. */
  offset?: number | undefined;
}

/** The part of a chunk that lies behind `cursor`. */
export const beyond = (cursor: number, { text, offset }: OutputChunk): string =>
  offset === undefined || offset >= cursor ? text : text.slice(cursor - offset);

/** The earlier output up to `end`, followed by what of the queued chunks is not in there. */
export const mergeReplay = (
  data: string,
  end: number,
  queued: readonly OutputChunk[],
): { text: string; cursor: number } => {
  let text = data;
  let cursor = end;
  for (const chunk of queued) {
    const news = beyond(cursor, chunk);
    text += news;
    if (news && chunk.offset !== undefined) cursor = chunk.offset + chunk.text.length;
  }
  return { text, cursor };
};

/**
 * The end of a text that is too long, from the start of a line on. The terminal modes that were switched in the dropped
 * part stay switched: without "bracketed paste", for one, a program would run a pasted text line by line.
 */
export const keepEnd = (text: string, max: number): string => {
  if (text.length <= max) return text;
  const from = text.length - max;
  const lineBreak = text.indexOf('\n', from) + 1;
  const sequence = text.indexOf('\x1b', from); // a full-screen program may print no line breaks
  const start = lineBreak > 0 && lineBreak < text.length ? lineBreak : sequence < 0 ? from : sequence;
  const modes = new Map<string, string>();
  // oxlint-disable-next-line no-control-regex -- escape sequences begin with one
  for (const [, numbers = '', state = ''] of text.slice(0, start).matchAll(/\x1b\[\?([\d;]+)([hl])/g)) {
    for (const mode of numbers.split(';')) modes.set(mode, state);
  }
  return `\x1b[m${[...modes].map(([mode, state]) => `\x1b[?${mode}${state}`).join('')}${text.slice(start)}`;
};
