/**
 * What panes report. The page has one listener; terminals and the store take from it. Terminal output comes this way
 * too, and never passes through the store.
 */
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';

type Callback = (event: PaneEvent) => void;

const everyPane = new Set<Callback>();
const byPane = new Map<string, Set<Callback>>();
let listening = false;

const listen = () => {
  if (listening) return;
  listening = true; // for the life of the page
  evu.events.onPaneEvent((event) => {
    for (const callback of everyPane) callback(event);
    for (const callback of byPane.get(event.paneId) ?? []) callback(event);
  });
};

export const subscribeAllPaneEvents = (callback: Callback): (() => void) => {
  listen();
  everyPane.add(callback);
  return () => void everyPane.delete(callback);
};

export const subscribePaneEvents = (paneId: string, callback: Callback): (() => void) => {
  listen();
  const callbacks = byPane.get(paneId) ?? new Set();
  byPane.set(paneId, callbacks.add(callback));
  return () => {
    callbacks.delete(callback);
    if (callbacks.size === 0 && byPane.get(paneId) === callbacks) byPane.delete(paneId);
  };
};
