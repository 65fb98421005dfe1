import type { Attachment } from '@halvek/shared/domain/attachment';
import { useCallback } from 'react';
import { create } from 'zustand';

/** What was typed for agents and not sent yet. It outlives its field: another mission or screen may show meanwhile. */
export const useDrafts = create<Record<string, string>>()(() => ({}));

/** The files attached to them: a text that speaks of a picture must not go out without it. */
export const useDraftFiles = create<Record<string, Attachment[]>>()(() => ({}));

/** `id`: a pane, an agent's question, or a mission for its maestro, which gets a new pane whenever the mission goes on. */
export const useDraft = (id: string) => {
  const text = useDrafts((drafts) => drafts[id] ?? '');
  const setText = useCallback(
    (change: string | ((text: string) => string)) =>
      useDrafts.setState((drafts) => ({ [id]: change instanceof Function ? change(drafts[id] ?? '') : change })),
    [id],
  );
  return [text, setText] as const;
};
