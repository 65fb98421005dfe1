import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import type { GeneratedImage } from '@halvek/shared/domain/image';
import type { ImageScope, ImageStore } from '../../cli/images/store.ts';
import type { BotTurnContext } from '../contract.ts';
import { type BotImageDropBox, turnKey } from './dropBox.ts';

const MAX_TASKS = 256;

export const scopeOf = ({ botId, conversationId }: Pick<BotTurnContext, 'botId' | 'conversationId'>): ImageScope => ({
  kind: 'bot',
  botId,
  conversationId,
});

interface Entry {
  from: ImageScope;
  images: readonly GeneratedImage[];
  /** Shared by all who read the answer, so that the caller gets each picture once. */
  copied?: Promise<GeneratedImage[]> | undefined;
}

/** Brings the pictures that a peer has made into its caller's conversation. A restart forgets them. */
export class DelegationImageLedger {
  readonly #box: BotImageDropBox;
  readonly #files: ImageStore;
  readonly #tasks = new Map<string, Entry>();

  constructor(box: BotImageDropBox, files: ImageStore) {
    this.#box = box;
    this.#files = files;
  }

  /** When the callee completes its task. Gives the number of pictures, which no other task then gets. */
  record(taskId: string, callee: BotTurnContext): number {
    const given = new Set([...this.#tasks.values()].flatMap(({ images }) => images));
    const images = this.#box.peek(turnKey(callee)).filter((image) => !given.has(image));
    if (images.length > 0) this.#tasks.set(taskId, { from: scopeOf(callee), images });
    if (this.#tasks.size > MAX_TASKS) this.#tasks.delete(this.#tasks.keys().next().value!);
    return images.length;
  }

  /** The copies. After a failure there are none, and the next reading tries again. */
  async handBack(row: BotDelegation, caller: BotTurnContext): Promise<GeneratedImage[]> {
    const entry = this.#tasks.get(row.id);
    if (!entry || row.conversationId !== caller.conversationId) return [];
    return (entry.copied ??= this.#copy(entry, caller).catch((error) => {
      console.warn('[bots] the pictures of a peer could not be copied:', error);
      entry.copied = undefined;
      return [];
    }));
  }

  async #copy({ from, images }: Entry, caller: BotTurnContext): Promise<GeneratedImage[]> {
    const copies: GeneratedImage[] = [];
    for (const image of images) {
      const path = await this.#files.pathOf(from, image.id);
      if (!path) continue; // gone with its conversation
      const { id } = await this.#files.storeUpload(scopeOf(caller), `image${extname(path)}`, await readFile(path));
      copies.push({ ...image, id, createdAt: Date.now() });
    }
    for (const copy of copies) this.#box.deliver(turnKey(caller), copy);
    return copies;
  }
}
