import { openNewPane } from './newPane.ts';
import { useApp } from './store/app.ts';

const shortcuts: Readonly<Record<string, () => unknown>> = {
  t: () => openNewPane(),
  b: () => useApp.getState().toggleSidebar(),
  ',': () => useApp.getState().setScreen('settings'),
};

/** Ctrl or Command with a key. Caught before a terminal sees it, or the program in there would get it as well. */
export const listenForShortcuts = (): (() => void) => {
  const onKeyDown = (event: KeyboardEvent) => {
    // In a Russian or Greek layout, a key still has the code of its Latin letter.
    const isForeign = /^[^ -~]$/.test(event.key) && !event.shiftKey;
    const key = isForeign ? String.fromCharCode(event.keyCode).toLowerCase() : event.key;
    const act = (event.ctrlKey || event.metaKey) && Object.hasOwn(shortcuts, key) && shortcuts[key];
    if (!act) return;
    event.preventDefault();
    event.stopPropagation();
    act();
  };
  addEventListener('keydown', onKeyDown, { capture: true });
  return () => removeEventListener('keydown', onKeyDown, { capture: true });
};
