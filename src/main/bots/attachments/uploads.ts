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

/** Then it gives its place to another: a page that was reloaded with files attached does not know them any more. */
const PENDING_UPLOAD_TTL_MS = 2 * 60 * 60_000;

/** The files for the next message of one conversation. */
interface Tray {
  scope: ImageScope;
  pending: Map<string, { attachment: BotMessageAttachment; since: number }>;
  /** Files that are being stored: they hold their places, too. */
  inFlight: number;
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

/** Files that the person has attached and no message has claimed yet. A restart forgets them. */
export class Uploads {
  readonly #records: Pick<Bots, 'getBotConversation'>;
  readonly #files: ImageStore;
  readonly #trays = new Map<string, Tray>();

  constructor(records: Pick<Bots, 'getBotConversation'>, files: ImageStore) {
    this.#records = records;
    this.#files = files;
  }

  async upload(conversationId: string, name: string, data: string): Promise<BotMessageAttachment> {
    const tray = this.#trayOf(conversationId);
    if (tray.pending.size + tray.inFlight >= MAX_BOT_ATTACHMENTS) {
      const [oldest] = tray.pending.values();
      if (!oldest || Date.now() - oldest.since < PENDING_UPLOAD_TTL_MS) throw tooMany();
      void this.discard(conversationId, oldest.attachment.id);
    }
    const content = decode(data);
    tray.inFlight += 1;
    const [stored] = await Promise.allSettled([this.#files.storeUpload(tray.scope, name, content)]);
    tray.inFlight -= 1;
    // First, as the removal of its folder may be why it was not stored.
    if (this.#trays.get(conversationId) !== tray) {
      if (stored.status === 'fulfilled') await this.#files.discardUpload(tray.scope, stored.value.id);
      throw new BotError(CODES.ATTACHMENT_GONE, 'The conversation was cleared while the file was uploading.');
    }
    if (stored.status === 'rejected') {
      const error: unknown = stored.reason;
      throw error instanceof ImageError ? new BotError(CODES.ATTACHMENT_INVALID, error.message) : error;
    }
    const attachment = stored.value;
    tray.pending.set(attachment.id, { attachment, since: Date.now() });
    return attachment;
  }

  /** False for a file that is not waiting, such as one that was sent: it stays. */
  async discard(conversationId: string, attachmentId: string): Promise<boolean> {
    const tray = this.#trays.get(conversationId);
    if (!tray?.pending.delete(attachmentId)) return false;
    await this.#files.discardUpload(tray.scope, attachmentId);
    return true;
  }

  /** All or none. They stay here unless `send` succeeds, so that a message refused by a full disk can be sent again. */
  claim<T>(conversationId: string, ids: readonly string[], send: (attachments: BotMessageAttachment[]) => T): T {
    const distinct = [...new Set(ids)];
    if (distinct.length > MAX_BOT_ATTACHMENTS) throw tooMany();
    const { pending } = this.#trayOf(conversationId);
    if (!distinct.every((id) => pending.has(id))) {
      throw new BotError(CODES.ATTACHMENT_GONE, 'An attachment is no longer available. Attach it again.');
    }
    const result = send(distinct.map((id) => pending.get(id)!.attachment));
    for (const id of distinct) pending.delete(id);
    return result;
  }

  /** The files go with the conversation's folder. */
  forget(conversationId: string): void {
    this.#trays.delete(conversationId);
  }

  /** As the app ends: nobody would find them again. */
  async close(): Promise<void> {
    const trays = [...this.#trays.values()];
    this.#trays.clear();
    await Promise.all(
      trays.flatMap(({ scope, pending }) => [...pending.keys()].map((id) => this.#files.discardUpload(scope, id))),
    );
  }

  #trayOf(conversationId: string): Tray {
    const botId = this.#records.getBotConversation(conversationId)?.botId;
    if (!botId) throw new BotError(CODES.NOT_FOUND, 'That conversation does not exist.');
    const tray: Tray = this.#trays.get(conversationId) ?? {
      scope: { kind: 'bot', botId, conversationId },
      pending: new Map(),
      inFlight: 0,
    };
    this.#trays.set(conversationId, tray);
    return tray;
  }
}
