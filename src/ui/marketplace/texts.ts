import { marketplace as en } from '@halvek/shared/texts/en/marketplace';
import { marketplace as pt } from '@halvek/shared/texts/pt/marketplace';
import { withTexts } from '../texts.ts';

export const { useText, currentText } = withTexts({ marketplace: en }, { marketplace: pt });
export type Lookup = ReturnType<typeof useText>;
