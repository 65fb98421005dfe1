import { useMemo } from 'react';
import { goToEnd } from './focus.ts';

/** The draft into which the person writes, also while none of its fields is there. */
let written: string | null = null;
const fields = new Map<HTMLTextAreaElement, string>();

const goOn = () => {
  if (document.activeElement !== document.body) return; // they write elsewhere by now
  const [field] = [...fields].findLast(([, draftId]) => draftId === written) ?? [];
  field?.focus();
  goToEnd(field ?? null);
};

/** For who has just begun what the draft's next field is about to come for. */
export const writeNextIn = (draftId: string): void => {
  written = draftId;
};

/** For text fields that take each other's place: who writes in one of a draft goes on in another, or in the next. */
export const useSharedKeyboard = (draftId: string | null) =>
  useMemo(
    () => ({
      ref: (field: HTMLTextAreaElement | null) => {
        if (!field || draftId === null) return;
        fields.set(field, draftId);
        goOn();
        return () => {
          fields.delete(field);
          queueMicrotask(goOn); // it is still there
        };
      },
      onFocus: () => void (written = draftId),
      onBlur: () => void (written = null),
    }),
    [draftId],
  );
