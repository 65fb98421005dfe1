import { halvek as en } from '@halvek/shared/texts/en/halvek';
import { halvek as pt } from '@halvek/shared/texts/pt/halvek';
import { withTexts } from '../texts.ts';

export const { useText, currentText } = withTexts({ halvek: en }, { halvek: pt });
