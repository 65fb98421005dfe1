import { cutText } from '@halvek/shared/values';

/** The title that a conversation gets from its first user message. */
export const botConversationTitleFrom = (text: string): string =>
  cutText(text.trim().split(/\s+/).slice(0, 8).join(' '), 160);
