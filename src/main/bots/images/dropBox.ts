import type { BotMessageImage } from '@halvek/shared/domain/bot/conversation';
import { type GeneratedImage, MAX_IMAGES_PER_TURN } from '@halvek/shared/domain/image';
import type { BotTurnContext } from '../contract.ts';

/** A bot can owe several answers at once, so what belongs to a turn is never filed under the bot alone. */
export const turnKey = ({ botId, runId, delegationId }: BotTurnContext): string =>
  `${botId}\0${runId}\0${delegationId ?? ''}`;

/** Holds the pictures of each turn until its reply is stored. */
export class BotImageDropBox {
  readonly #box = new Map<string, readonly GeneratedImage[]>();

  peek(key: string): readonly GeneratedImage[] {
    return this.#box.get(key) ?? [];
  }

  deliver(key: string, image: GeneratedImage): void {
    this.#box.set(key, [...this.peek(key), image].slice(0, MAX_IMAGES_PER_TURN));
  }

  take(key: string): BotMessageImage[] {
    const images = this.peek(key);
    this.#box.delete(key);
    return images.map(({ id, mimeType, width, height, prompt, adapter, model }) => {
      return { id, mimeType, width, height, alt: prompt, adapter, model };
    });
  }
}
