import { evolution as en } from '@halvek/shared/texts/en/evolution';
import { evolution as pt } from '@halvek/shared/texts/pt/evolution';
import { withTexts } from '../texts.ts';

export const { useText, currentText } = withTexts({ evolution: en }, { evolution: pt });
export type Lookup = ReturnType<typeof useText>;
