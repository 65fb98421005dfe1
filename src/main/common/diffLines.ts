export interface DiffLine {
  kind: 'add' | 'remove' | 'same';
  text: string;
}

/** A million cells take 14 ms. Beyond this, all lines show as removed and added. */
const MAX_CELLS = 4_000_000;

/** By the longest common subsequence; on a tie the removal comes first. */
export const diffLines = (a: readonly string[], b: readonly string[]): DiffLine[] => {
  const lines: DiffLine[] = [];
  let [i, j] = [0, 0];
  if (a.length * b.length <= MAX_CELLS) {
    const width = b.length + 1;
    const table = new Uint32Array((a.length + 1) * width);
    const common = (fromA: number, fromB: number) => table[fromA * width + fromB]!;
    for (let x = a.length - 1; x >= 0; x--) {
      for (let y = b.length - 1; y >= 0; y--) {
        table[x * width + y] = a[x] === b[y] ? common(x + 1, y + 1) + 1 : Math.max(common(x + 1, y), common(x, y + 1));
      }
    }
    while (i < a.length && j < b.length) {
      if (a[i] === b[j]) {
        lines.push({ kind: 'same', text: a[i++]! });
        j++;
      } else if (common(i + 1, j) >= common(i, j + 1)) lines.push({ kind: 'remove', text: a[i++]! });
      else lines.push({ kind: 'add', text: b[j++]! });
    }
  }
  for (const text of a.slice(i)) lines.push({ kind: 'remove', text });
  for (const text of b.slice(j)) lines.push({ kind: 'add', text });
  return lines;
};
