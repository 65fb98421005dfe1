import { type BotAnswerCard, MAX_ANSWER_CARDS, MAX_CARD_IMAGES } from '@halvek/shared/domain/bot/answerCard';
import type { WebDropBoxes } from './index.ts';

/** Under the bot and the run, so that no bot takes another's cards, and none outlives its turn. */
export const webCardKey = (botId: string, runId: string): string => `${botId}\0${runId}`;

export const webDropBoxes = (): WebDropBoxes => {
  const cardsOf = new Map<string, BotAnswerCard[]>();
  const imagesOf = new Map<string, Map<string, string[]>>();

  return {
    putWebAnswerCards(botId, runId, cards) {
      if (botId && runId) cardsOf.set(webCardKey(botId, runId), cards.slice(0, MAX_ANSWER_CARDS));
    },

    takeWebAnswerCards(botId, runId) {
      const key = webCardKey(botId, runId);
      const cards = cardsOf.get(key) ?? [];
      cardsOf.delete(key);
      return cards;
    },

    putWebItemImages(botId, runId, itemId, images) {
      if (!botId || !runId || !itemId) return;
      const key = webCardKey(botId, runId);
      const items = imagesOf.get(key) ?? new Map<string, string[]>();
      imagesOf.set(key, items.set(itemId, images.slice(0, MAX_CARD_IMAGES)));
    },

    getWebItemImages: (botId, runId, itemId) => imagesOf.get(webCardKey(botId, runId))?.get(itemId) ?? [],

    clearWebAnswerCards(runId) {
      for (const box of [cardsOf, imagesOf]) {
        for (const key of box.keys()) if (key.endsWith(webCardKey('', runId))) box.delete(key);
      }
    },
  };
};
