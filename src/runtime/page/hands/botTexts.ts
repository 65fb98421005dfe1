import type { Hands } from '../contract.ts';
import type { Drafts } from './drafts.ts';
import type { Fields } from './fields.ts';

export type BotTexts = ReturnType<typeof botTexts>;

/** Which text is one bot's alone. */
export const botTexts = ({ get, textOf, around }: Fields, drafts: Drafts) => {
  /**
   * The fields of which all text is one bot's; with that text, once the page is done with it, and what it was to replace: a
   * page can refuse that, or put the cursor beside it.
   */
  const bots = new Map<Element, { botId: string; letters?: string; replaced?: string | undefined }>();
  /** What formatting leaves as it is: a page may put brackets into a phone number. */
  const letters = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');

  const botOf: Hands['botOf'] = (field) => {
    const own = bots.get(field);
    if (!own) return undefined;
    const now = letters(textOf(field));
    const isReplaced = own.letters !== undefined || own.replaced === undefined || !now.includes(own.replaced);
    const isCompleted = own.letters !== '' && now.startsWith(own.letters ?? now); // "São" by "São Paulo"
    if (isReplaced && (isCompleted || own.letters === now)) own.letters = now;
    else bots.delete(field);
    return bots.get(field)?.botId;
  };
  const own: Hands['own'] = (field, botId, standing, text = '') => {
    const isEmpty = standing === 'replaced' || textOf(field).trim() === '';
    const isOwn = botOf(field) === botId;
    const isOthers = drafts.standsIn(field) || around(bots, field).some((other) => bots.get(other)!.botId !== botId);
    if (!isEmpty && (isOthers || (standing === 'kept' && !isOwn))) return void bots.delete(field);
    if (isEmpty) drafts.drop(field);
    for (const old of bots.keys()) if (!get(old, 'isConnected')) bots.delete(old);
    const old = letters(textOf(field));
    const isToGo = standing === 'replaced' && !isOwn && !letters(text).includes(old);
    bots.set(field, { botId, replaced: isToGo ? old : undefined });
  };
  return {
    own,
    botOf,
    /** The person has written there. */
    drop: (field: Element) => {
      for (const own of around(bots, field)) bots.delete(own);
    },
    /** The page has drawn the field anew. */
    move: (from: Element, to: Element) => {
      if (bots.has(from)) bots.set(to, bots.get(from)!);
    },
  };
};
