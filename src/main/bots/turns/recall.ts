/** What was said in a thread, for a CLI that does not know it. */
import { setImmediate as breath } from 'node:timers/promises';
import type { BotMessage } from '@halvek/shared/domain/bot/conversation';
import { cutText } from '@halvek/shared/values';
import type { ImageStore } from '../../cli/images/store.ts';
import { plainWords } from '../../common/consent.ts';
import type { Bots } from '../../state/bots/index.ts';
import { locateAttachments, nameAttachments, readAttachedText, retellAttachments } from '../attachments/prepare.ts';
import type { BotTurnContext } from '../contract.ts';
import { otherRequest } from '../prompts/inbound.ts';
import { tellSteps } from './steps.ts';

/** In characters. What is told again is paid for again, on some CLIs with each message. */
const MEASURE = 12_000;
/** More than fit, unless they are very short. */
const MAX_MESSAGES = 200;

const WHO = { user: 'user', bot: 'you', system: 'system' };

/** Who said it, and on which day unless that is today: a "tomorrow" in it counts from there. */
const speakerOf = ({ role, createdAt }: BotMessage): string => {
  const day = new Date(createdAt).toDateString();
  return day === new Date().toDateString() ? WHO[role] : `${WHO[role]} on ${day}`;
};

/** The message that a turn answers is told by itself. */
const isAnsweredBy = ({ runId, delegationId }: BotTurnContext, message: BotMessage): boolean =>
  message.role !== 'bot' && message.runId === runId && message.inboundDelegationId === delegationId;

interface Passage {
  /** Oldest first. */
  lines: string[];
  /** The place up to which the rest goes: a message, or "ID:9" for its first nine characters. null: there is no more. */
  earlier: string | null;
}

export interface ThreadReader {
  /** The newest part of a thread, in up to so many characters. It says what is missing, and how to read that. */
  recall: (turn: BotTurnContext, room: number) => Promise<string>;
  /** One more part, or the next one that holds messages with all these words. */
  read(turn: BotTurnContext, ask: { place?: string | undefined; find: string }): Promise<Passage>;
  readFile(turn: BotTurnContext, ask: { fileId: string; from: number }): ReturnType<typeof readAttachedText>;
}

export const threadReader = (
  records: Pick<Bots, 'getBotDelegation' | 'listBotMessages'>,
  files: ImageStore,
): ThreadReader => {
  const pageUpTo = (turn: BotTurnContext, place = '', hasSteps = false) => {
    const [upTo, end] = place.split(':');
    const { conversationId } = turn;
    const { messages, hasMore } = records.listBotMessages({ conversationId, upTo, limit: MAX_MESSAGES });
    if (hasSteps) for (const one of messages) one.text += tellSteps(one.steps);
    const newest = messages.at(-1);
    if (newest && end) messages.splice(-1, 1, { ...newest, text: newest.text.slice(0, Number(end)), attachments: [] });
    const earlier = hasMore && messages.length > 1 ? messages.shift()!.id : null; // damaged ones are left out
    return { messages: messages.filter((one) => !isAnsweredBy(turn, one)), earlier };
  };

  /** The newest that fit the measure; of the first one that does not, the end. The last exchange only has to fit the room. */
  const tell = async (turn: BotTurnContext, page: ReturnType<typeof pageUpTo>, room: number, hasExchange: boolean) => {
    const lines: string[] = [];
    let left = MEASURE;
    let isExchange = hasExchange;
    for (const message of page.messages.toReversed()) {
      const { id, role, inboundDelegationId: taskId } = message;
      const isRequest = role === 'system' && taskId !== null;
      const text = isRequest ? otherRequest(message.text, records.getBotDelegation(taskId)) : message.text;
      const attached = await locateAttachments(files, turn, message.attachments ?? []);
      const names = nameAttachments(attached);
      const tellFrom = (start: number, note = names) =>
        `${speakerOf(message)}: ${start > 0 ? '…' : ''}${text.slice(start)}${note}`;

      // The fence of a request can only be told whole. One that is longer than the measure would never be read otherwise.
      const isLimited = !isExchange && !(isRequest && lines.length === 0);
      const limit = isLimited ? Math.min(left, room) : room;
      const line = [tellFrom(0, await retellAttachments(attached)), tellFrom(0)].find(({ length }) => length <= limit);
      if (line === undefined) {
        const start = cutText(text, tellFrom(0).length + 1 - limit).length;
        if (isRequest || start === text.length) return { lines, earlier: id };
        return { lines: [tellFrom(start), ...lines], earlier: `${id}:${start}` };
      }
      lines.unshift(line);
      left -= line.length;
      room -= line.length;
      isExchange &&= role === 'bot';
    }
    return { lines, earlier: page.earlier };
  };

  return {
    async recall(turn, room) {
      // What another bot asks stands on its own, and its run has a budget.
      const { lines, earlier } = await tell(turn, pageUpTo(turn), room, turn.delegationId === null);
      if (earlier !== null) {
        lines.unshift(
          `[earlier messages are left out: if you need them, call bot_conversation_read with the place "${earlier}"]`,
        );
      }
      return lines.length > 0 ? ['[conversation so far]', ...lines, '[/conversation so far]', '', ''].join('\n') : '';
    },
    async read(turn, { place, find }) {
      const words = plainWords(find).split(' ');
      const isMeant = ({ text }: BotMessage) => {
        const plain = find && plainWords(text);
        return words.every((word) => plain.includes(word));
      };
      for (let upTo = place; ; await breath()) {
        const { messages, earlier } = pageUpTo(turn, upTo, true);
        const passage = await tell(turn, { messages: messages.filter(isMeant), earlier }, Infinity, false);
        if (passage.lines.length > 0 || passage.earlier === null) return passage;
        upTo = passage.earlier;
      }
    },
    readFile: (turn, ask) => readAttachedText(files, turn, ask),
  };
};
