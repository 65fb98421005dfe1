/** Where pages keep their cookies and storage. Only a living view can reach into a profile. */
import { webPartitionFor } from '@halvek/shared/domain/web/account';
import type { View } from '../../runtime/view.ts';
import type { Window } from '../../runtime/window.ts';
import { mayPageOpen } from './address.ts';
import type { NavigationWatch } from './pane.ts';

/** An account has its own, all other panes share one. Never that of the app's own pages. */
export const profileOf = (webAccountId: string | null): string =>
  webAccountId === null ? 'panes' : webPartitionFor(webAccountId).replace('persist:', '');

/** Lends a blank page in the account's session, which nobody sees and which asks nobody. */
export const withHiddenView = async <T>(
  window: Window | null,
  accountId: string,
  work: (view: View) => Promise<T>,
  watch?: NavigationWatch,
): Promise<T> => {
  if (!window || window.closed) throw new Error('There is no window to hold the page.');
  const view = await window.addView({
    profile: profileOf(accountId),
    webOnly: true,
    allowNavigation: ({ url, mainFrame }) => !mainFrame || (mayPageOpen(url) && (watch?.allows(url) ?? true)),
  });
  const ignore = () => {}; // the view may be gone
  view.on(
    'question',
    () => view.question && void view.answer(view.question.id, view.question.kind === 'leave').catch(ignore),
  );
  try {
    return await work(view);
  } finally {
    await view.close().catch(ignore);
  }
};

/**
 * A site may replace its session cookie at any page, and the old one on the disk would only look like a login. `by` is a
 * view of that account, or a window for a hidden one.
 */
export const flushProfile = async (accountId: string, occasion: string, by: View | Window | null): Promise<boolean> => {
  try {
    const save = ({ profile }: View) => profile.saveCookies();
    await (by && 'profile' in by ? save(by) : withHiddenView(by, accountId, save));
    return true;
  } catch {
    console.warn(
      `[web-sessions] could not write ${webPartitionFor(accountId)} to disk after ${occasion}; the session is still good for this run but may not survive a restart`,
    );
    return false;
  }
};
