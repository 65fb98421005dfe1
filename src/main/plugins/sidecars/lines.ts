const MAX_LINE_LENGTH = 1024 * 1024;

/**
 * Takes text in pieces and tells each line that is not blank, trimmed. Only the new piece is searched and only the
 * start of a long line is kept: else 40 MB without a line feed hold the app for 45 s.
 */
export const splitLines = (onLine: (line: string) => void) => {
  let start = '';
  return (piece: string): void => {
    for (let from = 0; ;) {
      const end = piece.indexOf('\n', from);
      start += piece.slice(from, Math.min(end < 0 ? piece.length : end, from + MAX_LINE_LENGTH - start.length));
      if (end < 0) return;
      const line = start.trim();
      [start, from] = ['', end + 1];
      if (line) onLine(line);
    }
  };
};
