/**
 * Cuts a stream of text into its lines: feed it the chunks as they come. Only "\n" ends a line, since JSON may hold
 * the other line ends that Node's readline also cuts at.
 */
export const lineSplitter = (onLine: (line: string) => void): ((chunk: string) => void) => {
  let rest = '';
  return (chunk) => {
    const lines = chunk.split('\n');
    if (lines.length === 1) {
      rest += chunk;
      return;
    }
    lines[0] = rest + lines[0];
    rest = lines.pop()!;
    for (const line of lines) onLine(line);
  };
};
