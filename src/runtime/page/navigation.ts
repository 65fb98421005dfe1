import type { PageCalls } from './contract.ts';

/**
 * Runs in every document. When a page wants to go to an app, the browser asks nobody: it puts an empty page into its
 * place.
 */
export const keepFromApps: PageCalls['keepFromApps'] = () =>
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.url.startsWith('isolated-app:')) event.preventDefault();
  });

/** Runs in every document. The allowlist would put an error page in its place before `allowNavigation` is asked. */
export const stayAt: PageCalls['stayAt'] = (root) =>
  navigation.addEventListener('navigate', (event) => {
    if (!event.destination.url.startsWith(root)) event.preventDefault();
  });
