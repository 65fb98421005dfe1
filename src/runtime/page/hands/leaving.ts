import type { Touch } from '../contract.ts';

/**
 * Where a link or script would cost a text of the person's, they are asked before the browser is: once it has begun, a document
 * that a service worker gives can't be held back, and none brings the text back.
 */
export const leaving = (touch: (what: Touch) => void, losesText: () => boolean) => {
  let hasWorker = false;
  /** What the page has wanted to do. */
  let goOn: (() => void) | undefined;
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
  /** The page itself shows what it leads to, and stays. Only the refusal to scroll there already tells. */
  const isIntercepted = (event: NavigateEvent) => {
    try {
      event.scroll();
    } catch (error) {
      return /before commit/.test(String(error));
    }
    return true;
  };
  const onNavigate = (event: NavigateEvent) => {
    const { destination, navigationType, canIntercept, cancelable, defaultPrevented } = event;
    const stays = destination.sameDocument || event.downloadRequest !== null || !/^https?:/.test(destination.url);
    const isAsked = mayGo;
    mayGo = false;
    if (isAsked || stays || !cancelable || defaultPrevented || event.formData || isIntercepted(event)) return;
    // Another site can have a worker, too. On its own, a page without one is asked by the browser.
    const isObjecting = (hasWorker || !canIntercept) && navigator.userActivation.hasBeenActive && objects();
    // A script may lead on because it has just sent the text.
    if (!isObjecting && !(event.userInitiated && losesText())) return;
    event.preventDefault();
    goOn = () => {
      if (navigationType === 'reload') location.reload();
      else location[navigationType === 'replace' ? 'replace' : 'assign'](destination.url);
    };
    touch('leaves');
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
