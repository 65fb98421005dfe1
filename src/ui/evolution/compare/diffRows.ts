import type { GenomeDiffLine, GenomeField } from '@halvek/shared/domain/evolution/genome';
import type { Lookup } from '../texts.ts';

/** So many unchanged lines stay around a change. */
const CONTEXT = 2;

type DiffRow = (GenomeDiffLine & { number: number }) | { kind: 'gap'; count: number };

/** A removed line has its number in the earlier version, any other that in the later one. */
export const diffRows = (lines: readonly GenomeDiffLine[], expanded = false): DiffRow[] => {
  const rows: DiffRow[] = [];
  let [before, after] = [0, 0];
  for (const [at, line] of lines.entries()) {
    if (line.kind !== 'add') before++;
    if (line.kind !== 'remove') after++;
    const isNear = lines.slice(Math.max(0, at - CONTEXT), at + CONTEXT + 1).some(({ kind }) => kind !== 'same');
    const last = rows.at(-1);
    if (expanded || isNear) rows.push({ ...line, number: line.kind === 'remove' ? before : after });
    else if (last?.kind === 'gap') last.count++;
    else rows.push({ kind: 'gap', count: 1 });
  }
  return rows;
};

export const diffCounts = (lines: readonly GenomeDiffLine[]) => ({
  add: lines.filter(({ kind }) => kind === 'add').length,
  remove: lines.filter(({ kind }) => kind === 'remove').length,
});

/** A secret is never drawn, not in a tooltip either. */
export const displayDiffText = (t: Lookup, field: GenomeField, { kind, text }: GenomeDiffLine): string => {
  if (field !== 'sensitive.secrets') return text;
  return kind === 'same' ? '••••' : t('evolution.diff.secretChanged');
};

type FieldKey<Field> = Field extends `${infer Block}.${infer Name}` ? `${Block}_${Name}` : Field;

export const fieldName = (t: Lookup, field: GenomeField): string =>
  t(`evolution.field.${field.replace('.', '_') as FieldKey<GenomeField>}`);
