import type { Hands, PageCalls } from './contract.ts';

declare const evuHands: Hands;

/**
 * Runs in every document and frame. When a page wants to go to an app, the browser asks nobody: it puts an empty page into
 * its place. Nor does it ask before it starts the mail program, once a key was pressed anywhere: that takes a click of the
 * person's here.
 */
export const keepFromApps: PageCalls['keepFromApps'] = () =>
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    const startsProgram = !/^(?:https?|about|blob|data):/.test(url);
    const isTheirs = navigator.userActivation.isActive && evuHands.writer() === 'person';
    if (url.startsWith('isolated-app:') || (startsProgram && !isTheirs)) event.preventDefault();
  });

/** Runs in every document. The allowlist would put an error page in its place before `allowNavigation` is asked. */
export const stayAt: PageCalls['stayAt'] = (root) =>
  navigation.addEventListener('navigate', (event) => {
    if (!event.destination.url.startsWith(root)) event.preventDefault();
  });
