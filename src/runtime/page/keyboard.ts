import type { PageCalls } from './contract.ts';

/** Runs in a page of the UI, in a world of its own: no other script there hears that the page has lost or got the keyboard. */
export const hideFocusEvents: PageCalls['hideFocusEvents'] = (isHidden) => {
  const scope = globalThis as { hideEvent?: (event: Event) => void };
  const hide = (scope.hideEvent ??= (event) => event.stopImmediatePropagation());
  for (const type of ['focus', 'blur', 'focusin', 'focusout']) {
    if (isHidden) addEventListener(type, hide, { capture: true });
    else removeEventListener(type, hide, { capture: true });
  }
};
