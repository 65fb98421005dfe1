/** A change of a genome, line by line. */
import type { AgentGenome, GenomeDiffEntry, GenomeField } from '@halvek/shared/domain/evolution/genome';
import { diffLines } from '../../common/diffLines.ts';
import { isObject } from '../../common/jsonFields.ts';
import { canonicalJson, genomeChanges } from './identity.ts';

const plain = (value: unknown) => (typeof value === 'string' ? value : canonicalJson(value));

export const linesOf = (field: GenomeField, value: unknown): string[] => {
  if (value === undefined || value === null) return [];
  if (field === 'systemPrompt' && typeof value === 'string') return value.split('\n');
  if (!Array.isArray(value)) return [plain(value)];
  return value.map((item: unknown) =>
    isObject(item) && 'name' in item ? `${plain(item.name)} ${canonicalJson(item.params ?? {})}` : plain(item),
  );
};

export const genomeDiff = (from: AgentGenome, to: AgentGenome): GenomeDiffEntry[] =>
  genomeChanges(from, to).map(({ field, approval, before, after }) => ({
    field,
    approval,
    lines: diffLines(linesOf(field, before), linesOf(field, after)),
  }));
