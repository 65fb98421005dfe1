import type { Attachment } from '@halvek/shared/domain/attachment';
import { useCallback, useState } from 'react';
import { create, useStore } from 'zustand';
import { type AppState, useApp } from './app.ts';

/** With these begin the places of forms for something new, or for what the state does not list. */
const OWNERLESS = ['new', 'skill', 'account', 'version'];

/**
 * Nobody sees a text again whose mission, bot, open question, squad or project is gone, and it must not stay on the disk.
 * The place of a draft begins with the id of its owner. Panes do not count: their texts end with the page, and so do the
 * files attached to them.
 */
const withOwner = <T>(drafts: Record<string, T>, app: AppState) => {
  const { missions, bots, botConversations, boardCards, workspaces, customSquads } = app;
  const questions = boardCards.flatMap((card) => card.questions.filter(({ status }) => status === 'open'));
  const owners = [...missions, ...bots, ...botConversations, ...questions, ...workspaces, ...customSquads];
  const known = new Set([...OWNERLESS, ...owners.map(({ id }) => id)]);
  return Object.fromEntries(Object.entries(drafts).filter(([place]) => known.has(place.split(' ')[0]!)));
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

/** What was changed in forms, by place. It keeps the name of the first of them. */
const useForms = createDrafts<object>('briefs');
/** By recording. It ends with the app, and nothing of what was recorded is to come to the disk before it is saved. */
export const useReviews: typeof useForms = create(() => ({}));

/** So many new letters took long to write. */
const LONG = 60;

/**
 * One rule for all forms: what was written in one stays there until it is saved or canceled, whatever has closed it. What
 * was only chosen goes with the form. `texts` names the fields that are written in, at any depth; by default, all are. Only
 * what differs from `stored` is kept: all else may change meanwhile, and shows as it is.
 */
export const useForm = <T extends object>(place: string, stored: T, texts?: string[], store = useForms) => {
  const kept = useStore(store, (forms) => forms[place]) as Partial<T> | undefined;
  const [chosen, choose] = useState<Partial<T>>({});
  const form = { ...stored, ...(kept ?? chosen) };
  const written = (of: T) => JSON.stringify(of, texts);
  const words = (of: T) => new Set(written(of).match(/[\p{L}\p{N}]+/gu));
  return {
    form,
    isChanged: Object.keys(kept ?? chosen).length > 0,
    /** It may be given the whole form. */
    change: (more: Partial<T>) => {
      const changed = { ...(store.getState()[place] ?? chosen), ...more };
      const isAsStored = ([name, value]: [string, unknown]) =>
        JSON.stringify(value) === JSON.stringify(stored[name as keyof T]);
      const left = Object.fromEntries(Object.entries(changed).filter((entry) => !isAsStored(entry))) as Partial<T>;
      const isWritten = written({ ...stored, ...left }) !== written(stored);
      choose(isWritten ? {} : left);
      store.setState({ [place]: isWritten ? left : undefined });
    },
    /** Not what was typed while this was being saved. */
    forget: () => {
      choose({});
      store.setState((forms) => (forms[place] === kept ? { [place]: undefined } : {}));
    },
    isLong: () => [...words(form).difference(words(stored))].join('').length > LONG,
  };
};

/** What waits in a form that does not show. */
export const waitingIn = <T>(place: string) => useForms.getState()[place] as Partial<T> | undefined;
/** The place of the first form that waits behind this beginning. */
export const waitingBehind = (beginning: string): string | undefined =>
  Object.entries(useForms.getState()).find(([place, changes]) => changes && place.startsWith(beginning))?.[0];

/** All that was written for something that is deleted now, or discarded: its id is a part of the places. */
export const forgetDraftsOf = (owner: string): void => {
  const isOthers = ([place]: [string, unknown]) => !` ${place} `.includes(` ${owner} `);
  for (const store of [useForms, useDrafts, useDraftFiles] as (typeof useForms)[])
    store.setState((drafts) => Object.fromEntries(Object.entries(drafts).filter(isOthers)), true);
};
