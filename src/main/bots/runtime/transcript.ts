import type { BotMessage } from '@halvek/shared/domain/bot/conversation';
import { cutText } from '@halvek/shared/values';
import { attachmentNote } from '../attachments/prepare.ts';
import { pastRequest } from '../prompts/inbound.ts';

export const TRANSCRIPT_MESSAGES = 20;
/** In characters. */
const MESSAGE_LIMIT = 2000;
const BUDGET = 12_000;

const WHO = { user: 'user', bot: 'you', system: 'system' };

type Told = Pick<BotMessage, 'role' | 'text' | 'attachments'>;

/** For a CLI that does not know the conversation: the newest messages that fit, then the turn's text. */
export const prime = (history: readonly Told[], text: string): string => {
  const lines: string[] = [];
  let budget = BUDGET;
  for (const message of history.toReversed()) {
    const whole = message.role === 'system' ? pastRequest(message.text) : message.text;
    const said = whole.length > MESSAGE_LIMIT ? `${cutText(whole, MESSAGE_LIMIT)}…` : whole;
    const line = `${WHO[message.role]}: ${said}${attachmentNote(message)}`;
    budget -= line.length;
    if (budget < 0) break;
    lines.unshift(line);
  }
  return lines.length > 0 ? ['[conversation so far]', ...lines, '[/conversation so far]', '', text].join('\n') : text;
};
