import type { Touch } from '../contract.ts';

/**
 * What a service worker gives comes without a request that could be held back until the person has agreed. So where a link or
 * script may lead to that, the page is asked before the browser is.
 */
export const leaving = (touch: (what: Touch) => void, losesText: () => boolean) => {
  /** What the page has wanted to do. */
  let goOn: (() => void) | undefined;
  /** Many a row or card presses its own link as it is clicked. */
  let isClicked = false;
  let isByScript = false;
  if (window === top)
    navigation.addEventListener('navigate', (event) => (isByScript = !event.userInitiated && !isClicked));
  /** A script may lead on because it has just sent the text, also that of an editor in a frame. */
  const isLedOn = (): boolean =>
    isByScript || (window.frameElement !== null && Reflect.get(window.parent, 'evuHands').isLedOn());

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
    if (stays || !cancelable || defaultPrevented || event.formData || isIntercepted(event)) return;
    goOn = () => {
      if (navigationType === 'reload') location.reload();
      else location[navigationType === 'replace' ? 'replace' : 'assign'](destination.url);
    };
    // Another site can have a worker, too. On its own, a page without one is asked by the browser.
    if ((canIntercept && !navigator.serviceWorker?.controller) || !navigator.userActivation.hasBeenActive) return;
    if (!objects()) return;
    event.preventDefault();
    touch('objects');
  };

  return {
    /** After the page's own listeners, which may have another use for it. */
    onPress: (event: Event) => {
      if (window !== top || (event instanceof KeyboardEvent && event.key !== 'Enter')) return;
      navigation.removeEventListener('navigate', onNavigate);
      navigation.addEventListener('navigate', onNavigate);
    },
    onClick: ({ isTrusted }: Event) => {
      isClicked ||= isTrusted;
      setTimeout(() => (isClicked = false));
    },
    isLedOn,
    onLeave: () => {
      if (losesText() && !isLedOn()) touch('costs text');
    },
    leave: () => {
      navigation.removeEventListener('navigate', onNavigate);
      goOn?.();
    },
  };
};
