import { BOT_TEACH_TARGET_TEXT_MAX } from '@halvek/shared/domain/teach/step';
import { sanitizeOneLine } from '@halvek/shared/values';

/** Every text that a page or a model wrote passes here before it is kept. */
export const teachText = (text: string | null | undefined, max: number = BOT_TEACH_TARGET_TEXT_MAX): string =>
  sanitizeOneLine(text ?? '', max);
