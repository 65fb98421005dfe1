/**
 * Puts a pane's earlier output and what it prints now together, without a doubled or lost character. Every live chunk
 * tells its offset: how much the pane had printed before it.
 */
import { TerminalModes } from '@halvek/shared/terminalModes';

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

/** The end of a text that is too long, from the start of a line on, in the terminal modes that were switched before. */
export const keepEnd = (text: string, max: number): string => {
  if (text.length <= max) return text;
  const from = text.length - max;
  const lineBreak = text.indexOf('\n', from) + 1;
  const sequence = text.indexOf('\x1b', from); // a full-screen program may print no line breaks
  const start = lineBreak > 0 && lineBreak < text.length ? lineBreak : sequence < 0 ? from : sequence;
  const modes = new TerminalModes();
  modes.read(text.slice(0, start));
  return `\x1b[m${modes.toString()}${text.slice(start)}`;
};
