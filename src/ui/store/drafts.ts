import type { Attachment } from '@halvek/shared/domain/attachment';
import { useCallback } from 'react';
import { create, useStore } from 'zustand';
import { type AppState, useApp } from './app.ts';

/**
 * Nobody sees a text again whose mission, bot, open question or project is gone, and it must not stay on the disk. The
 * place of a draft begins with the id of its owner. Panes do not count: their texts end with the page, and so do the files
 * attached to them.
 */
const withOwner = <T>(drafts: Record<string, T>, app: AppState) => {
  const { missions, bots, botConversations, boardCards, workspaces } = app;
  const questions = boardCards.flatMap((card) => card.questions.filter(({ status }) => status === 'open'));
  const owners = new Set([...missions, ...bots, ...botConversations, ...questions, ...workspaces].map(({ id }) => id));
  return Object.fromEntries(Object.entries(drafts).filter(([place]) => owners.has(place.split(' ')[0]!)));
};

/**
 * What was typed or chosen and not sent yet, by its place. It outlives its field, as another mission or screen may show
 * meanwhile, and the app: an update or a crash must not cost a long text.
 */
export const createDrafts = <T>(name: string) => {
  const key = `evu.drafts.${name}`;
  const useStored = create<Record<string, T | undefined>>()(() => {
    try {
      return JSON.parse(localStorage.getItem(key) ?? '{}');
    } catch {
      return {};
    }
  });
  useStored.subscribe((drafts) => {
    try {
      localStorage.setItem(key, JSON.stringify(drafts));
    } catch {
      // Not stored, they count until the window closes.
    }
  });
  const tidy = (app: AppState) => {
    if (!app.ready) return;
    stop();
    useStored.setState((drafts) => withOwner(drafts, app), true);
  };
  const stop = useApp.subscribe(tidy);
  tidy(useApp.getState());
  return useStored;
};

/** Messages to maestros and bots, and answers to agents' questions: by mission, bot and question. */
export const useDrafts = createDrafts<string>('messages');

/** By pane. Like what is typed into its terminal, they end with the app: a password may have been begun there. */
export const usePaneDrafts = create<Record<string, string | undefined>>()(() => ({}));

/** The files attached to any of them: a text that speaks of a picture must not go out without it. */
export const useDraftFiles = createDrafts<Attachment[]>('files');

export const useDraft = (id: string, store: typeof usePaneDrafts = useDrafts) => {
  const text = useStore(store, (drafts) => drafts[id] ?? '');
  const setText = useCallback(
    (change: string | ((text: string) => string)) =>
      store.setState((drafts) => {
        const changed = change instanceof Function ? change(drafts[id] ?? '') : change;
        return { [id]: changed || undefined };
      }),
    [id, store],
  );
  return [text, setText] as const;
};

const useForms = create<Record<string, unknown>>()(() => ({}));

/** What was changed in a form, while another screen shows; undefined before the first change, and once it is saved. */
export const useFormDraft = <T>(id: string) => {
  const form = useForms((forms) => forms[id]) as T | undefined;
  return [form, (changed: T | undefined) => useForms.setState({ [id]: changed })] as const;
};
