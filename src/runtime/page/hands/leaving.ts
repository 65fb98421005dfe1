import type { Touch } from '../contract.ts';

/**
 * A document that a service worker gives comes without a request that could be held back until the person has agreed. So where
 * a link or script may lead to one, the page is asked before the browser is.
 */
export const leaving = (touch: (what: Touch) => void, lost: () => string[]) => {
  let hasWorker = false;
  /** What the page has wanted to do. */
  let goOn: (() => unknown) | undefined;
  let mayGo = false;

  const learnWorker = async () => {
    hasWorker = Boolean((await navigator.serviceWorker?.getRegistration())?.active);
  };
  /** As the browser asks it. */
  const objects = () => {
    const event = document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent;
    event.initEvent('beforeunload', false, true);
    window.dispatchEvent(event);
    return event.defaultPrevented || event.returnValue !== '';
  };
  const onNavigate = (event: NavigateEvent) => {
    const { destination, navigationType, canIntercept, cancelable, defaultPrevented } = event;
    const stays = destination.sameDocument || event.downloadRequest !== null || !/^https?:/.test(destination.url);
    const isAsked = mayGo;
    mayGo = false;
    if (isAsked || stays || !cancelable || defaultPrevented || event.formData) return;
    // On its own site, a page without a worker is asked by the browser: its script may yet change only what it shows.
    if ((canIntercept && !hasWorker) || !navigator.userActivation.hasBeenActive) return;
    const isObjecting = objects();
    if (!isObjecting && (!hasWorker || navigationType === 'reload' || lost().length === 0)) return;
    event.preventDefault();
    goOn = () => {
      if (navigationType === 'reload') location.reload();
      else navigation.navigate(destination.url, { history: navigationType === 'replace' ? 'replace' : 'auto' });
    };
    touch(isObjecting ? 'objects' : 'leaves');
  };

  return {
    /** After the page's own listeners, which may have another use for it. */
    onPress: (event: Event) => {
      if (window !== top || (event instanceof KeyboardEvent && event.key !== 'Enter')) return;
      if (!hasWorker) learnWorker().catch(() => {}); // a sandboxed page has none
      navigation.removeEventListener('navigate', onNavigate);
      navigation.addEventListener('navigate', onNavigate);
    },
    leave: () => {
      mayGo = true;
      goOn?.();
    },
  };
};
