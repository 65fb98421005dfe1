import { useMemo } from 'react';

/** The draft into which the person writes, also while none of its fields is there. */
let written: string | null = null;

/** For who has just begun what the draft's first field is about to come for. */
export const writeNextIn = (draftId: string): void => {
  written = draftId;
};

/** For text fields that take each other's place: who writes in one of a draft goes on in the next. */
export const useSharedKeyboard = (draftId: string | null) =>
  useMemo(
    () => ({
      ref: (field: HTMLElement | null) => {
        const isFree = document.activeElement === document.body;
        if (isFree && written !== null && written === draftId) field?.focus();
      },
      onFocus: () => void (written = draftId),
      onBlur: () => void (written = null),
    }),
    [draftId],
  );
