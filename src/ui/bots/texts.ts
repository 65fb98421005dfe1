import { bots as en } from '@halvek/shared/texts/en/bots';
import { bots as pt } from '@halvek/shared/texts/pt/bots';
import { withTexts } from '../texts.ts';

export const { useText, currentText } = withTexts({ bots: en }, { bots: pt });
export type Lookup = ReturnType<typeof useText>;
