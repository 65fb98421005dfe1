import {
  type BotMessageAttachment,
  MAX_BOT_ATTACHMENT_BYTES,
  MAX_BOT_ATTACHMENTS,
} from '@halvek/shared/domain/bot/conversation';
import { BOT_ERROR_CODES as CODES } from '@halvek/shared/domain/bot/guards';
import { ImageError } from '../../cli/images/imageError.ts';
import type { ImageScope, ImageStore } from '../../cli/images/store.ts';
import type { Bots } from '../../state/bots/index.ts';
import { BotError } from '../../state/core/errors.ts';

/** The files of one conversation that are being stored. They hold their places, too. */
interface Storing {
  count: number;
}

const tooMany = () =>
  new BotError(CODES.ATTACHMENT_TOO_MANY, `A message can carry at most ${MAX_BOT_ATTACHMENTS} files.`);

const decode = (data: string): Buffer => {
  if (!/^[A-Za-z\d+/]*={0,2}$/.test(data)) throw new BotError(CODES.ATTACHMENT_INVALID, 'The file could not be read.');
  const content = Buffer.from(data, 'base64');
  if (content.length > MAX_BOT_ATTACHMENT_BYTES) {
    const limit = MAX_BOT_ATTACHMENT_BYTES / 1024 ** 2;
    throw new BotError(CODES.ATTACHMENT_TOO_BIG, `The file is over the ${limit} MB limit.`);
  }
  if (content.length === 0) throw new BotError(CODES.ATTACHMENT_EMPTY, 'The file is empty.');
  return content;
};

/** The files that the person has attached to a message and not sent yet. They wait with its text, also over a restart. */
export class Uploads {
  readonly #records: Pick<Bots, 'getBotConversation' | 'setDraftAttachments'>;
  readonly #files: ImageStore;
  readonly #storing = new Map<string, Storing>();

  constructor(records: Pick<Bots, 'getBotConversation' | 'setDraftAttachments'>, files: ImageStore) {
    this.#records = records;
    this.#files = files;
  }

  async upload(conversationId: string, name: string, data: string): Promise<BotMessageAttachment> {
    const scope = this.#scopeOf(conversationId);
    const storing = this.#storing.get(conversationId) ?? { count: 0 };
    if (this.#waitingIn(conversationId).length + storing.count >= MAX_BOT_ATTACHMENTS) throw tooMany();
    const content = decode(data);
    this.#storing.set(conversationId, storing);
    storing.count += 1;
    const [stored] = await Promise.allSettled([this.#files.storeUpload(scope, name, content)]);
    storing.count -= 1;
    // First, as the removal of its folder may be why it was not stored.
    if (this.#storing.get(conversationId) !== storing) {
      if (stored.status === 'fulfilled') await this.#files.discardUpload(scope, stored.value.id);
      throw new BotError(CODES.ATTACHMENT_GONE, 'The conversation was cleared while the file was uploading.');
    }
    if (stored.status === 'rejected') {
      const error: unknown = stored.reason;
      throw error instanceof ImageError ? new BotError(CODES.ATTACHMENT_INVALID, error.message) : error;
    }
    this.#records.setDraftAttachments(conversationId, [...this.#waitingIn(conversationId), stored.value]);
    return stored.value;
  }

  /** False for a file that is not waiting, such as one that was sent: it stays. */
  async discard(conversationId: string, attachmentId: string): Promise<boolean> {
    const waiting = this.#waitingIn(conversationId);
    const others = waiting.filter(({ id }) => id !== attachmentId);
    if (others.length === waiting.length) return false;
    this.#records.setDraftAttachments(conversationId, others);
    await this.#files.discardUpload(this.#scopeOf(conversationId), attachmentId);
    return true;
  }

  /** For a message: all or none. They wait until it is stored, so that one refused by a full disk can be sent again. */
  claim(conversationId: string, ids: readonly string[]): BotMessageAttachment[] {
    const distinct = [...new Set(ids)];
    if (distinct.length > MAX_BOT_ATTACHMENTS) throw tooMany();
    const waiting = this.#waitingIn(conversationId);
    return distinct.map((id) => {
      const found = waiting.find((attachment) => attachment.id === id);
      if (found) return found;
      throw new BotError(CODES.ATTACHMENT_GONE, 'An attachment is no longer available. Attach it again.');
    });
  }

  /** The files go with the conversation's folder, also those that are still being stored. */
  forget(conversationId: string): void {
    this.#storing.delete(conversationId);
  }

  #waitingIn(conversationId: string): BotMessageAttachment[] {
    return this.#records.getBotConversation(conversationId)?.draftAttachments ?? [];
  }

  #scopeOf(conversationId: string): ImageScope {
    const botId = this.#records.getBotConversation(conversationId)?.botId;
    if (botId) return { kind: 'bot', botId, conversationId };
    throw new BotError(CODES.NOT_FOUND, 'That conversation does not exist.');
  }
}
