/** A genome in words: for a pane, and for a benchmark. */
import type { EvolutionMemory } from '@halvek/shared/domain/evolution/candidate';
import type { AgentGenome, AgentVersion } from '@halvek/shared/domain/evolution/genome';
import { cutText } from '@halvek/shared/values';
import { genomeHash, sameValue } from './identity.ts';

const MAX_DELIVERED_LESSONS = 3;
const MAX_LESSON_CHARS = 300;

/** Empty without items. */
export const titledList = (title: string, items: readonly string[]): string =>
  items.length === 0 ? '' : [`${title}:`, ...items.map((item) => `- ${item}`)].join('\n');

export const paragraphs = (...parts: (string | null | false)[]): string => parts.filter(Boolean).join('\n\n');

export const oneLine = (text: string, max: number): string => cutText(text.replace(/\s+/g, ' ').trim(), max);

interface ProfileInput {
  agentName: string;
  version: Pick<AgentVersion, 'label' | 'genome'>;
  catalogGenome: AgentGenome;
  /** Oldest first. */
  memories: readonly Pick<EvolutionMemory, 'result' | 'lesson'>[];
}

/** What a pane is told before its first prompt; null when the catalogue has said it all. */
export const deliveryBlock = ({ agentName, version, catalogGenome, memories }: ProfileInput): string | null => {
  const isEvolved = genomeHash(version.genome) !== genomeHash(catalogGenome);
  const lessons = memories
    .filter(({ lesson }) => lesson.trim())
    .slice(-MAX_DELIVERED_LESSONS)
    .reverse()
    .map(({ result, lesson }) => `[${result}] ${oneLine(lesson, MAX_LESSON_CHARS)}`);
  if (!isEvolved && lessons.length === 0) return null;
  return paragraphs(
    `[AGENT PROFILE — ${agentName} ${version.label}, delivered by the Evu Evolution Engine]`,
    isEvolved && evolvedParts(version.genome, catalogGenome),
    titledList('Lessons from earlier versions of this agent', lessons),
    '[END AGENT PROFILE]',
  );
};

const evolvedParts = (genome: AgentGenome, catalog: AgentGenome) =>
  paragraphs(
    genome.systemPrompt.trim() !== catalog.systemPrompt.trim() && `Role:\n${genome.systemPrompt.trim()}`,
    titledList('Instructions', genome.instructions),
    titledList('Completion criteria — check every one before you report done', genome.completionCriteria),
    titledList('Validations to run before delivering', genome.validations),
    titledList('QA criteria your delivery must meet', genome.qaCriteria),
    titledList('If something fails', genome.recoveryStrategies),
    titledList('Delegation rules', genome.delegationRules),
    genome.routingStrategy && `Routing: ${genome.routingStrategy}`,
    !sameValue(genome.skills, catalog.skills) && titledList('Skills to use, in order', genome.skills),
  );

/** As the system prompt of a benchmark's attempt. */
export const renderGenome = (genome: AgentGenome): string =>
  paragraphs(
    genome.systemPrompt.trim(),
    titledList('Additional instructions', genome.instructions),
    titledList('Completion criteria (check before you report done)', genome.completionCriteria),
    titledList('Validations to run', genome.validations),
    titledList('QA criteria your delivery must meet', genome.qaCriteria),
    titledList('Recovery strategies', genome.recoveryStrategies),
    titledList('Delegation rules', genome.delegationRules),
    genome.routingStrategy && `Routing strategy: ${genome.routingStrategy}`,
    titledList('Skills to use, in order', genome.skills),
  );
