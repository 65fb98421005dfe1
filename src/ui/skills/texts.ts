import { skills as en } from '@halvek/shared/texts/en/skills';
import { skills as pt } from '@halvek/shared/texts/pt/skills';
import { withTexts } from '../texts.ts';

export const { useText, currentText } = withTexts({ skills: en }, { skills: pt });
export type Lookup = ReturnType<typeof useText>;
