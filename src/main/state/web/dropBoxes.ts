import { type BotAnswerCard, MAX_ANSWER_CARDS, MAX_CARD_IMAGES } from '@halvek/shared/domain/bot/answerCard';
import { WEB_ERROR_CODES as CODES } from '@halvek/shared/domain/web/guards';
import type { WebDropBoxes, WebRefusal } from './index.ts';

const LIFTED_BY_PERSON: readonly string[] = [CODES.BUSY, CODES.GRANT_REQUIRED, CODES.SESSION_EXPIRED];
/** A schedule looks at them when its run has ended. */
const MAX_REFUSED_RUNS = 64;

/** Under the bot and the run, so that no bot takes another's cards, and none outlives its turn. */
export const webCardKey = (botId: string, runId: string): string => `${botId}\0${runId}`;

export const webDropBoxes = (): WebDropBoxes => {
  const cardsOf = new Map<string, BotAnswerCard[]>();
  const imagesOf = new Map<string, Map<string, string[]>>();
  const refusalsOf = new Map<string, WebRefusal[]>();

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

    noteWebUse({ runId, botId }, { accountId, inWindow, code }) {
      // While the person signs in, a bot may still look at the page.
      const isOver = (one: WebRefusal) => one.code !== CODES.BUSY || inWindow || !one.inWindow;
      const refusals = (refusalsOf.get(runId) ?? []).filter(
        (one) => code !== null || one.botId !== botId || one.accountId !== accountId || !isOver(one),
      );
      if (code !== null && LIFTED_BY_PERSON.includes(code)) refusals.push({ botId, accountId, inWindow, code });
      refusalsOf.delete(runId);
      if (refusals.length > 0) refusalsOf.set(runId, refusals);
      if (refusalsOf.size > MAX_REFUSED_RUNS) refusalsOf.delete(refusalsOf.keys().next().value!);
    },

    webRefusals: (runId) => refusalsOf.get(runId) ?? [],

    clearWebAnswerCards(runId) {
      for (const box of [cardsOf, imagesOf]) {
        for (const key of box.keys()) if (key.endsWith(webCardKey('', runId))) box.delete(key);
      }
    },
  };
};
