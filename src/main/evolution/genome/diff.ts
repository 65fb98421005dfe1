/** A change of a genome, line by line. */
import type { AgentGenome, GenomeDiffEntry, GenomeDiffLine, GenomeField } from '@halvek/shared/domain/evolution/genome';
import { isObject } from '../../common/jsonFields.ts';
import { canonicalJson, genomeChanges } from './identity.ts';

/** A million cells take 14 ms. Beyond this, all lines show as removed and added. */
const MAX_CELLS = 4_000_000;

const plain = (value: unknown) => (typeof value === 'string' ? value : canonicalJson(value));

export const linesOf = (field: GenomeField, value: unknown): string[] => {
  if (value === undefined || value === null) return [];
  if (field === 'systemPrompt' && typeof value === 'string') return value.split('\n');
  if (!Array.isArray(value)) return [plain(value)];
  return value.map((item: unknown) =>
    isObject(item) && 'name' in item ? `${plain(item.name)} ${canonicalJson(item.params ?? {})}` : plain(item),
  );
};

/** By the longest common subsequence; on a tie the removal comes first. */
export const diffLines = (a: readonly string[], b: readonly string[]): GenomeDiffLine[] => {
  const lines: GenomeDiffLine[] = [];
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

export const genomeDiff = (from: AgentGenome, to: AgentGenome): GenomeDiffEntry[] =>
  genomeChanges(from, to).map(({ field, approval, before, after }) => ({
    field,
    approval,
    lines: diffLines(linesOf(field, before), linesOf(field, after)),
  }));
