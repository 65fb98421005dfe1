/** Makes a genome of what a model has proposed, and takes nothing on trust. */
import { AgentGenome, GenomeField } from '@halvek/shared/domain/evolution/genome';
import { canonicalJson, genomeChanges } from './identity.ts';

export const EDITABLE_FIELDS = GenomeField.options.filter((field) => !['adapter', 'model', 'effort'].includes(field));

const withValue = (genome: AgentGenome, field: GenomeField, value: unknown) => {
  const [, key] = field.split('.');
  return key ? { ...genome, sensitive: { ...genome.sensitive, [key]: value } } : { ...genome, [field]: value };
};

const unknownSkills = (value: unknown, known: readonly string[]): string[] =>
  Array.isArray(value)
    ? value.flatMap((item) => (typeof item !== 'string' ? canonicalJson(item) : known.includes(item) ? [] : item))
    : ['(not a list)'];

/** `dropped` has a sentence for each change that was left out. */
export const buildGenome = (
  active: AgentGenome,
  proposed: readonly { field: GenomeField; after?: unknown }[],
  knownSkills: readonly string[],
) => {
  let genome = active;
  const dropped: string[] = [];
  for (const { field, after } of proposed) {
    const unknown = field === 'skills' ? unknownSkills(after, knownSkills) : [];
    const changed = AgentGenome.safeParse(withValue(genome, field, after)).data;
    if (!EDITABLE_FIELDS.includes(field)) {
      dropped.push(`Dropped proposed change to ${field}: the maestro routes adapter/model/effort per task.`);
    } else if (unknown.length > 0) {
      dropped.push(
        `Dropped proposed skills change: unknown skill(s) ${unknown.join(', ')} — a candidate may only reference existing skills.`,
      );
    } else if (!changed || after === undefined) {
      // Without a value the field would take its default, and lose all that it holds.
      dropped.push(`Dropped proposed change to ${field}: the value does not fit the genome.`);
    } else genome = changed;
  }
  return { genome, changes: genomeChanges(active, genome), dropped };
};
