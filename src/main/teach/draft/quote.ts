/** What was recorded from web pages reaches a bot only inside this block. */
import type { TaughtSkillSummary } from '@halvek/shared/domain/teach/skill';
import { fence, peerText } from '../../common/untrustedText.ts';

export const TAUGHT_SKILL_FENCE = 'taught_skill';
const MAX_QUOTED = 12_000;

export const quoteUntrusted = (lines: readonly string[]): string =>
  fence(TAUGHT_SKILL_FENCE, peerText(lines.join('\n'), MAX_QUOTED));

export const skillLines = ({ id, name, description, whenToUse, params, presses }: TaughtSkillSummary): string[] => [
  `skillId ${id}: ${name}`,
  `  does: ${description}`,
  `  use when: ${whenToUse}`,
  ...params.map((param) => `  param ${param.name}${param.required ? ' (required)' : ''}: ${param.description}`),
  ...(presses ? [`  always presses: ${presses}`] : []),
];
