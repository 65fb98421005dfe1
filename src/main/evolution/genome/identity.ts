/** When two genomes are the same. */
import { hash } from 'node:crypto';
import {
  AgentGenome,
  GENOME_FIELD_APPROVAL,
  type GenomeChange,
  GenomeField,
  genomeFieldValue,
} from '@halvek/shared/domain/evolution/genome';
import type { Agent } from '@halvek/shared/domain/squad';
import type { z } from 'zod';
import { isObject } from '../../common/jsonFields.ts';

export const genomeFromAgent = ({ systemPrompt, skills, adapter, model, effort }: Agent): AgentGenome =>
  AgentGenome.parse({ systemPrompt, skills, adapter, model, effort });

/** JSON with sorted keys. Stored hashes rest on it, so it must never change. */
export const canonicalJson = (value: unknown): string => {
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(',')}]`;
  if (!isObject(value)) return JSON.stringify(value) ?? 'null';
  const keys = Object.keys(value).filter((key) => value[key] !== undefined);
  const members = keys.sort().map((key) => `${JSON.stringify(key)}:${canonicalJson(value[key])}`);
  return `{${members.join(',')}}`;
};

export const sameValue = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b);

export const genomeHash = (genome: z.input<typeof AgentGenome>): string =>
  hash('sha256', canonicalJson(AgentGenome.parse(genome)));

export const genomeChanges = (from: AgentGenome, to: AgentGenome): GenomeChange[] =>
  GenomeField.options.flatMap((field) => {
    const [before, after] = [genomeFieldValue(from, field), genomeFieldValue(to, field)];
    return sameValue(before, after) ? [] : { field, before, after, approval: GENOME_FIELD_APPROVAL[field] };
  });
