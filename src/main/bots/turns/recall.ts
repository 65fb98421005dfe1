/** What was said in a thread, for a CLI that does not know it. */
import type { BotMessage } from '@halvek/shared/domain/bot/conversation';
import type { ImageStore } from '../../cli/images/store.ts';
import type { Bots } from '../../state/bots/index.ts';
import { locateAttachments, retellAttachments } from '../attachments/prepare.ts';
import type { BotTurnContext } from '../contract.ts';
import { otherRequest } from '../prompts/inbound.ts';

/** More than fit, unless they are very short. */
const MAX_MESSAGES = 200;

/** In bytes: the request of another bot stands on its own, and its run has a budget. */
const ROOM_FOR_TASK = 30_000;

const LEFT_OUT = '[earlier messages are left out: ask the person if you need them]';
/** What another bot asks stands on its own, so nobody is to be asked for the rest. */
const LEFT_OUT_OF_TASK = '[earlier messages are left out]';

const WHO = { user: 'user', bot: 'you', system: 'system' };

/** Who said it, and on which day unless that is today: a "tomorrow" in it counts from there. */
const speakerOf = ({ role, createdAt }: BotMessage): string => {
  const day = new Date(createdAt).toDateString();
  return day === new Date().toDateString() ? WHO[role] : `${WHO[role]} on ${day}`;
};

/** The message that a turn answers is told by itself. */
const isAnsweredBy = ({ runId, delegationId }: BotTurnContext, message: BotMessage): boolean =>
  message.role !== 'bot' && message.runId === runId && message.inboundDelegationId === delegationId;

/** It may begin within a character. */
const endOf = (text: string, bytes: number): string =>
  Buffer.from(text)
    .subarray(-bytes)
    .toString()
    .replace(/^\uFFFD+/, '');

export type Recall = (context: BotTurnContext, room: number) => Promise<string>;

/** The newest messages that fit into so many bytes, whole; of the first one that does not, the end. It says what is missing. */
export const threadRecall =
  (records: Pick<Bots, 'getBotDelegation' | 'listBotMessages'>, files: ImageStore): Recall =>
  async (context, room) => {
    const { conversationId, delegationId } = context;
    const { messages, hasMore } = records.listBotMessages({ conversationId, limit: MAX_MESSAGES });
    const lines: string[] = [];
    let left = delegationId === null ? room : Math.min(room, ROOM_FOR_TASK);
    const said = messages.filter((one) => !isAnsweredBy(context, one));
    for (const message of said.toReversed()) {
      const { role, inboundDelegationId: taskId, attachments = [] } = message;
      const isRequest = role === 'system' && taskId !== null;
      const text = isRequest ? otherRequest(message.text, records.getBotDelegation(taskId)) : message.text;
      const attached = await retellAttachments(await locateAttachments(files, context, attachments));
      const speaker = speakerOf(message);
      const line = `${speaker}: ${text}${attached}`;
      const rest = left - Buffer.byteLength(line);
      // A fence can only be told whole.
      if (rest < 0 && left > 0 && !isRequest) lines.unshift(`${speaker}: …${endOf(text, left)}`);
      if (rest < 0) break;
      lines.unshift(line);
      left = rest;
    }
    if (hasMore || lines.length < said.length) lines.unshift(delegationId === null ? LEFT_OUT : LEFT_OUT_OF_TASK);
    return lines.length > 0 ? ['[conversation so far]', ...lines, '[/conversation so far]', '', ''].join('\n') : '';
  };
