import { openNewPane } from './newPane.ts';
import { useApp } from './store/app.ts';

const shortcuts: Readonly<Record<string, () => unknown>> = {
  t: () => openNewPane(),
  b: () => useApp.getState().toggleSidebar(),
  ',': () => useApp.getState().setScreen('settings'),
};

/** Programs need these themselves: tmux and vim the first, and Claude Code both. Command stays the app's. */
const isForProgram = ({ metaKey, target }: KeyboardEvent, key: string): boolean =>
  !metaKey && ['b', 't'].includes(key) && target instanceof Element && target.closest('.xterm') !== null;

/** Both lead to another screen, and what was written in a dialog would be gone. */
const isHeldByDialog = (key: string): boolean =>
  ['t', ','].includes(key) && document.querySelector('[aria-modal="true"]') !== null;

/** Ctrl or Command with a key. Caught before a terminal sees it, or the program in there would get it as well. */
export const listenForShortcuts = (): (() => void) => {
  const onKeyDown = (event: KeyboardEvent) => {
    // In a Russian or Greek layout, a key still has the code of its Latin letter.
    const isForeign = /^[^ -~]$/.test(event.key) && !event.shiftKey;
    const key = isForeign ? String.fromCharCode(event.keyCode).toLowerCase() : event.key;
    const act = (event.ctrlKey || event.metaKey) && Object.hasOwn(shortcuts, key) && shortcuts[key];
    if (!act || isForProgram(event, key)) return;
    event.preventDefault();
    event.stopPropagation();
    if (!isHeldByDialog(key)) act();
  };
  addEventListener('keydown', onKeyDown, { capture: true });
  return () => removeEventListener('keydown', onKeyDown, { capture: true });
};
