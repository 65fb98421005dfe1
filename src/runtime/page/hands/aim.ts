import type { BotTexts } from './botTexts.ts';
import type { Fields } from './fields.ts';

export type Aim = ReturnType<typeof aim>;

/** Where an agent's keys go. Once one of them would have gone elsewhere, none is let through any more. */
export const aim = ({ get, closest, textOf, focused }: Fields, bots: BotTexts) => {
  let aim: { field: Element; taken: number; isLost: boolean } | undefined;

  const isAimed = (): boolean => {
    const now = focused();
    if (!aim || aim.isLost || !now) return false;
    const { field } = aim;
    // Some pages draw their fields anew at each letter.
    const isDrawnAnew =
      now !== field &&
      !get(field, 'isConnected') &&
      get(now, 'localName') === get(field, 'localName') &&
      get(now, 'id') === get(field, 'id') &&
      textOf(now) !== '' &&
      textOf(now) === textOf(field);
    if (isDrawnAnew) {
      aim.field = now;
      bots.move(field, now);
    }
    // In a list that the page draws, a letter moves the focus on to the option that it means.
    const isInList = [field, now].every((element) => /^(listbox|option)$/.test(get(element, 'role') ?? ''));
    if (isInList && closest(field, '[role=listbox]') === closest(now, '[role=listbox]')) aim.field = now;
    aim.isLost = aim.field !== now;
    return !aim.isLost;
  };

  return {
    isAimed,
    at: (field: Element | null) => {
      aim = field ? { field, taken: 0, isLost: false } : undefined;
    },
    lose: () => {
      if (aim) aim.isLost = true;
    },
    taken: (): number | undefined => {
      isAimed(); // it may have been drawn anew at the last letter
      return aim?.taken;
    },
    /** Keeps it from the page unless it arrives there. */
    onKey: (event: KeyboardEvent) => {
      const isLetter = event.code === '';
      if (event.key === 'Control' || (!aim && !isLetter)) return;
      // The end of a key goes to where the page has sent the focus at its beginning, as a person's does.
      const isFine = event.type === 'keyup' ? aim?.isLost === false : isAimed();
      if (aim && isFine && event.type === 'keydown') aim.taken++;
      if (isFine) return;
      if (aim && event.type === 'keypress') aim.taken--; // the page has moved the focus between the key and its letter
      event.preventDefault();
      event.stopImmediatePropagation();
    },
  };
};
