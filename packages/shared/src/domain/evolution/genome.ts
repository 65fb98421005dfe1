import { z } from 'zod';
import { count, epochMs } from '../../schema.ts';
import { own } from '../../values.ts';
import { AdapterId, Effort } from '../adapter.ts';

/** The status of a version and of the candidate that made it. */
export const EvolutionVersionStatus = z.enum([
  'DRAFT',
  'CANDIDATE', // waits for its benchmark
  'TESTING', // the benchmark is being built
  'BENCHMARKING',
  'REVIEW', // waits for a person
  'APPROVED',
  'PROMOTED', // in force
  'REJECTED',
  'ARCHIVED', // replaced by a later version
  'ROLLED_BACK',
]);
export type EvolutionVersionStatus = z.infer<typeof EvolutionVersionStatus>;

/** The statuses in which an evolution is still going on. */
export const EVOLUTION_OPEN_STATUSES: readonly EvolutionVersionStatus[] = [
  'DRAFT',
  'CANDIDATE',
  'TESTING',
  'BENCHMARKING',
  'REVIEW',
  'APPROVED',
];

type WithStatus = { status: EvolutionVersionStatus };
export const isOpen = ({ status }: WithStatus): boolean => EVOLUTION_OPEN_STATUSES.includes(status);
export const awaitsHuman = ({ status }: WithStatus): boolean => status === 'REVIEW' || status === 'APPROVED';

export const EvolutionVersionOrigin = z.enum(['baseline', 'catalog_update', 'evolution', 'manual']);
export type EvolutionVersionOrigin = z.infer<typeof EvolutionVersionOrigin>;

const texts = () => z.array(z.string()).default([]);

export const GenomeTool = z.object({
  name: z.string().min(1),
  params: z.record(z.string(), z.unknown()).default({}),
});
export type GenomeTool = z.infer<typeof GenomeTool>;

/** What only a person may change. */
export const GenomeSensitive = z.object({
  permissions: texts(),
  secrets: texts(),
  production: z.boolean().default(false), // may deploy, or change production databases
  securityPolicy: texts(),
});
export type GenomeSensitive = z.infer<typeof GenomeSensitive>;

/** Everything that defines how an agent behaves. */
export const AgentGenome = z.object({
  systemPrompt: z.string(),
  instructions: texts(), // follow the system prompt
  skills: texts(), // in load order
  tools: z.array(GenomeTool).default([]),
  adapter: AdapterId,
  model: z.string(),
  effort: Effort,
  routingStrategy: z.string().nullable().default(null),
  delegationRules: texts(),
  completionCriteria: texts(),
  recoveryStrategies: texts(),
  validations: texts(),
  qaCriteria: texts(),
  sensitive: GenomeSensitive.prefault({}),
});
export type AgentGenome = z.infer<typeof AgentGenome>;

/** A field in which two genomes can differ. */
export const GenomeField = z.enum([
  'systemPrompt',
  'instructions',
  'skills',
  'tools',
  'adapter',
  'model',
  'effort',
  'routingStrategy',
  'delegationRules',
  'completionCriteria',
  'recoveryStrategies',
  'validations',
  'qaCriteria',
  'sensitive.permissions',
  'sensitive.secrets',
  'sensitive.production',
  'sensitive.securityPolicy',
]);
export type GenomeField = z.infer<typeof GenomeField>;

export const genomeFieldValue = (genome: AgentGenome, field: GenomeField): unknown =>
  field.startsWith('sensitive.')
    ? own<unknown>(genome.sensitive, field.slice('sensitive.'.length))
    : own<unknown>(genome, field);

/** A kind of approval that only a person gives; "cost" comes from measurements, never from a field. */
export const ApprovalCategory = z.enum(['security', 'production', 'permissions', 'tools', 'cost']);
export type ApprovalCategory = z.infer<typeof ApprovalCategory>;

export const GENOME_FIELD_APPROVAL: Readonly<Record<GenomeField, ApprovalCategory | null>> = {
  systemPrompt: null,
  instructions: null,
  skills: null,
  tools: 'tools',
  adapter: null,
  model: null,
  effort: null,
  routingStrategy: null,
  delegationRules: null,
  completionCriteria: null,
  recoveryStrategies: null,
  validations: null,
  qaCriteria: null,
  'sensitive.permissions': 'permissions',
  'sensitive.secrets': 'security',
  'sensitive.production': 'production',
  'sensitive.securityPolicy': 'security',
};

export const GenomeChange = z.object({
  field: GenomeField,
  before: z.unknown().optional(),
  after: z.unknown().optional(),
  approval: ApprovalCategory.nullable(),
});
export type GenomeChange = z.infer<typeof GenomeChange>;

export const GenomeDiffLine = z.object({
  kind: z.enum(['add', 'remove', 'same']),
  text: z.string(),
});
export type GenomeDiffLine = z.infer<typeof GenomeDiffLine>;

/** A changed field line by line, for display. */
export const GenomeDiffEntry = z.object({
  field: GenomeField,
  approval: ApprovalCategory.nullable(),
  lines: z.array(GenomeDiffLine),
});
export type GenomeDiffEntry = z.infer<typeof GenomeDiffEntry>;

export const VersionLabel = z.string().regex(/^v\d+\.\d+$/);
export type VersionLabel = z.infer<typeof VersionLabel>;

/** One stored genome of an agent. Only its status ever changes. */
export const AgentVersion = z.object({
  id: z.string(),
  agentId: z.string(),
  label: VersionLabel,
  major: z.int().min(1),
  minor: count(),
  parentVersionId: z.string().nullable(), // null only for the baseline
  origin: EvolutionVersionOrigin,
  status: EvolutionVersionStatus,
  genome: AgentGenome,
  genomeHash: z.string(), // equal hashes: equal behaviour
  createdAt: epochMs(),
  statusChangedAt: epochMs(),
});
export type AgentVersion = z.infer<typeof AgentVersion>;

type Numbered = Pick<AgentVersion, 'major' | 'minor'>;

/** A changed catalogue definition starts a new major; any other version takes the next minor of its parent's major. */
export const nextVersionLabel = (
  existing: readonly Numbered[],
  parent: Numbered | null | undefined,
  origin: EvolutionVersionOrigin,
): { label: VersionLabel; major: number; minor: number } => {
  if (!parent || existing.length === 0) return { label: 'v1.0', major: 1, minor: 0 };
  const isNewMajor = origin === 'catalog_update';
  const major = isNewMajor ? Math.max(...existing.map((version) => version.major)) + 1 : parent.major;
  // Rejected versions keep their numbers, so all of them count.
  const minors = [parent, ...existing].filter((version) => version.major === major).map((version) => version.minor);
  const minor = isNewMajor ? 0 : Math.max(...minors) + 1;
  return { label: `v${major}.${minor}`, major, minor };
};

/** The versions of one tracked agent that matter now. */
export const AgentLineage = z.object({
  agentId: z.string(),
  baselineVersionId: z.string(),
  activeVersionId: z.string(), // new executions count for it
  pausedUntil: epochMs().nullable().default(null),
  pauseReason: z.string().nullable().default(null),
  createdAt: epochMs(),
  updatedAt: epochMs(),
});
export type AgentLineage = z.infer<typeof AgentLineage>;

export const isPaused = ({ pausedUntil }: Pick<AgentLineage, 'pausedUntil'>, now: number): boolean =>
  pausedUntil !== null && pausedUntil > now;

/** Why the engine pauses an agent. */
export const NO_GAIN = 'No statistically meaningful improvement detected';

/** The maestro and the assistant: they never get a lineage or executions. */
export const UNTRACKED_AGENT_IDS: readonly string[] = ['maestro', 'halvek'];
