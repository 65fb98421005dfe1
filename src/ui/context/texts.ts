import { contextEngine as en } from '@halvek/shared/texts/en/contextEngine';
import { contextEngine as pt } from '@halvek/shared/texts/pt/contextEngine';
import { withTexts } from '../texts.ts';

export const { useText, currentText } = withTexts({ contextEngine: en }, { contextEngine: pt });
export type Lookup = ReturnType<typeof useText>;
