import type { DatabaseSync } from 'node:sqlite';
import { type BotConversation, BotMessage } from '@halvek/shared/domain/bot/conversation';
import type { BotMessageRepository } from '../core/repository.ts';
import { botConversationTitleFrom } from '../bots/title.ts';
import { parseRow } from './rows.ts';

/** The transcripts. Two messages of a turn often share a millisecond, so their order is a count and never the time. */
export const createMessageRows = (db: DatabaseSync): BotMessageRepository => {
  let botMessageSeq = Number(db.prepare('SELECT coalesce(max(ord), 0) AS last FROM bot_messages').get()!.last);

  const append = db.prepare(`
    INSERT INTO bot_messages (id, conversation_id, bot_id, run_id, created_at, ord, data) VALUES (?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (id) DO UPDATE SET conversation_id = excluded.conversation_id, bot_id = excluded.bot_id,
      run_id = excluded.run_id, created_at = excluded.created_at, ord = excluded.ord, data = excluded.data`);
  const update = db.prepare('UPDATE bot_messages SET data = ?, created_at = ? WHERE id = ?');
  const page = db.prepare(
    'SELECT data FROM bot_messages WHERE conversation_id = ? AND ord < ? ORDER BY ord DESC LIMIT ?',
  );

  return {
    appendBotMessage(message) {
      botMessageSeq += 1;
      const { id, conversationId, botId, runId, createdAt } = message;
      append.run(id, conversationId, botId, runId, createdAt, botMessageSeq, JSON.stringify(message));
    },
    updateBotMessage(message) {
      update.run(JSON.stringify(message), message.createdAt, message.id);
    },
    listBotMessages({ conversationId, before, upTo, limit }) {
      const mark = db.prepare('SELECT ord FROM bot_messages WHERE id = ?').get(before ?? upTo ?? '');
      const end = mark ? Number(mark.ord) + (before === undefined ? 1 : 0) : Number.MAX_SAFE_INTEGER;
      const rows = page.all(conversationId, end, limit + 1);
      const messages = rows.slice(0, limit).flatMap(({ data }) => parseRow(BotMessage, data) ?? []);
      return { messages: messages.reverse(), hasMore: rows.length > limit };
    },
    deleteBotMessages: (conversationId) =>
      Number(db.prepare('DELETE FROM bot_messages WHERE conversation_id = ?').run(conversationId).changes),
  };
};

/**
 * Messages are written at once, their conversation's header a moment later: a crash between the two leaves a header that
 * counts wrong, and holds back files that were sent. The messages are right.
 */
export const reconcileHeaders = (db: DatabaseSync, headers: BotConversation[]): BotConversation[] => {
  if (headers.length === 0) return headers;
  const counted = new Map(
    db
      .prepare(`
        SELECT of, count, created_at FROM bot_messages JOIN (
          SELECT conversation_id AS of, count(*) AS count, max(ord) AS last FROM bot_messages GROUP BY conversation_id
        ) ON conversation_id = of AND ord = last`)
      .all()
      .map((row) => [row.of, { messageCount: Number(row.count), lastMessageAt: Number(row.created_at) }]),
  );
  const isSent = db.prepare('SELECT 1 FROM bot_messages WHERE conversation_id = ? AND instr(data, ?) LIMIT 1');
  return headers.map((header) => {
    const { messageCount, lastMessageAt } = counted.get(header.id) ?? { messageCount: 0, lastMessageAt: null };
    const title = header.title || (messageCount > 0 ? titleOf(db, header.id) : '');
    const draftAttachments = header.draftAttachments.filter(({ id }) => !isSent.get(header.id, id));
    const same =
      header.messageCount === messageCount &&
      header.lastMessageAt === lastMessageAt &&
      header.title === title &&
      header.draftAttachments.length === draftAttachments.length;
    return same ? header : { ...header, messageCount, lastMessageAt, title, draftAttachments };
  });
};

const titleOf = (db: DatabaseSync, conversationId: string): string => {
  for (const { data } of db
    .prepare('SELECT data FROM bot_messages WHERE conversation_id = ? ORDER BY ord')
    .iterate(conversationId)) {
    const message = parseRow(BotMessage, data);
    if (message?.role === 'user') return botConversationTitleFrom(message.text);
  }
  return '';
};
