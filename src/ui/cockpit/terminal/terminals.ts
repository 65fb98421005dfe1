/**
 * The terminals of all panes. Each lives as long as its pane, so that it keeps what it shows when the grid is reordered
 * or another screen comes. It is moved between the places that show it, and held back while none does.
 */
import type { FitAddon } from '@xterm/addon-fit';
import type { Terminal } from '@xterm/xterm';
import { useApp } from '../../store/app.ts';
import { currentText } from '../../texts.ts';
import { createCreationDelay } from './creationDelay.ts';
import { createEmulator, guardPastes, sendComposedText } from './emulator.ts';
import { followLinks } from './links.ts';
import { copyMarkedText } from './markedText.ts';
import { subscribePaneEvents } from './paneEvents.ts';
import { Pump } from './pump.ts';
import { Prose } from './prose.ts';
import { hasEnded } from './quickInput.ts';
import { createReplayGate, type ReplayGate } from './replayGate.ts';

interface TerminalEntry {
  readonly terminal: Terminal;
  readonly fit: FitAddon;
  readonly gate: ReplayGate;
  readonly unsubscribe: () => void;
  /** Holds back its first drawing. */
  timer: ReturnType<typeof setTimeout> | undefined;
}

const entries = new Map<string, TerminalEntry>();
const pump = new Pump();
const nextCreationDelay = createCreationDelay();

/** Questions to a terminal are asked within the first moments, and nobody waits longer for the answer. */
const NEW_PANE_MS = 5_000;
const isNew = (createdAt = 0): boolean => createdAt > performance.timeOrigin && createdAt > Date.now() - NEW_PANE_MS;

const createEntry = (paneId: string, priority: boolean): TerminalEntry => {
  const pane = useApp.getState().panes.find(({ id }) => id === paneId);
  const { terminal, fit } = createEmulator();
  // A maestro and the assistant run without a terminal.
  const isProse = pane?.engine === 'maestro' || pane?.engine === 'halvek';
  const output = isProse ? new Prose(terminal) : terminal;
  // In a shell, any file or log that is shown can take the mouse and ask for that, too.
  if (pane?.engine === 'real' && pane.adapter !== 'shell') copyMarkedText(terminal);
  const gate = createReplayGate({
    write: (text, taken) => output.write(text, taken),
    pump,
    isFocused: () => useApp.getState().focusedPaneId === paneId,
    isNew: isNew(pane?.createdAt),
  });
  /** Without a cursor, and what it has said last can be marked, also when it had the mouse. */
  const sayEnded = () => gate.push(`\r\n\x1b[2m${currentText()('pane.ended')}\x1b[0m\x1b[?25;1000l`);
  // First listen, then ask for what was printed before: so nothing is lost in between.
  const unsubscribe = subscribePaneEvents(paneId, (event) => {
    if (event.type === 'data') gate.push(event.chunk, event.offset);
    if (event.type === 'exit') sayEnded();
    if (event.type === 'error') gate.push(`\r\n\x1b[38;5;203m✗ ${event.message}\x1b[0m\r\n`);
  });
  evu.pane.scrollback(paneId).then(
    ({ data, end }) => gate.settle(data, end),
    () => gate.settle('', 0), // it then shows what comes from now on
  );
  if (pane && hasEnded(pane)) sayEnded();
  terminal.onData((data) => {
    if (!gate.isLateAnswer(data)) evu.pane.write(paneId, data).catch(() => {}); // the pane itself tells when it ends
  });
  // Clicks in the oldest encoding come as bytes. Beyond column 95 these are no text, and would name another place.
  terminal.onBinary((data) => {
    if (/^\p{ASCII}*$/u.test(data)) evu.pane.write(paneId, data).catch(() => {});
  });
  const entry: TerminalEntry = { terminal, fit, gate, unsubscribe, timer: undefined };
  entries.set(paneId, entry);
  const delay = nextCreationDelay(priority);
  if (delay === 0) show(entry);
  else entry.timer = setTimeout(() => show(entry), delay);
  return entry;
};

const show = (entry: TerminalEntry) => {
  clearTimeout(entry.timer);
  entry.timer = undefined;
  entry.gate.setActive(true);
};

/** Gives the pane's terminal to an element, and creates it the first time. */
export const attachTerminal = (paneId: string, host: HTMLElement, focused = false): TerminalEntry => {
  const entry = entries.get(paneId) ?? createEntry(paneId, focused);
  const { element } = entry.terminal;
  if (!element) {
    entry.terminal.open(host);
    guardPastes(entry.terminal);
    sendComposedText(entry.terminal);
    followLinks(entry.terminal);
    // The emulator hides its rows from screen readers, and its own way for them draws each line a second time.
    entry.terminal.element!.querySelector('.xterm-rows')!.removeAttribute('aria-hidden');
    entry.terminal.textarea!.tabIndex = -1; // its host is the stop for the Tab key
    const label = useApp.getState().panes.find(({ id }) => id === paneId)?.label;
    if (label) entry.terminal.textarea!.setAttribute('aria-label', label);
  } else if (element.parentElement !== host) host.append(element);
  return entry;
};

/** Holds the terminal back until it is resumed. */
export const pauseTerminal = (paneId: string): void => {
  const entry = entries.get(paneId);
  if (!entry) return;
  clearTimeout(entry.timer);
  entry.timer = undefined;
  entry.gate.setActive(false);
};

/** Lets it go on with what came meanwhile; one that was just created waits for its turn. */
export const resumeTerminal = (paneId: string): void => {
  const entry = entries.get(paneId);
  if (entry && entry.timer === undefined) show(entry);
};

export const disposeTerminal = (paneId: string): void => {
  const entry = entries.get(paneId);
  if (!entry) return;
  entries.delete(paneId);
  entry.unsubscribe();
  clearTimeout(entry.timer);
  entry.gate.stop();
  entry.terminal.element?.remove();
  entry.terminal.dispose();
};

/** Ends the terminals of all other panes. */
export const pruneTerminals = (aliveIds: ReadonlySet<string>): void => {
  for (const paneId of entries.keys()) if (!aliveIds.has(paneId)) disposeTerminal(paneId);
};

/** Shows the oldest line that the terminal still has. */
export const scrollTerminalToTop = (paneId: string): void => entries.get(paneId)?.terminal.scrollToTop();

const takesText = (element: Element | null): boolean =>
  element instanceof HTMLElement &&
  (element.isContentEditable || ['INPUT', 'TEXTAREA', 'SELECT'].includes(element.tagName));

/** The pane in which the keyboard was has closed under the person's hands, and another one came into focus by itself. */
let isAdrift = false;

/** Until the answer is called. */
export const watchForClosedPanes = (): (() => void) => {
  const settle = () => {
    isAdrift = false;
  };
  const unsubscribe = useApp.subscribe((now, before) => {
    const { focusedPaneId: left, screen } = before;
    if (left === now.focusedPaneId && screen === now.screen) return;
    const hasClosed = left !== null && !now.panes.some(({ id }) => id === left);
    // What had the keyboard is still there: a field, or the button with which the person closed the pane.
    isAdrift = hasClosed && (isAdrift || !document.activeElement?.matches('body, [aria-busy=true]'));
  });
  addEventListener('mousedown', settle, { capture: true });
  return () => {
    settle();
    unsubscribe();
    removeEventListener('mousedown', settle, { capture: true });
  };
};

/** For a pane that has come into focus. What somebody types on for a closed one must not reach its program. */
export const followFocus = (paneId: string): void => {
  if (!isAdrift) focusTerminal(paneId);
};

/**
 * Gives the keyboard to the pane's terminal, unless the person writes elsewhere: a pane also comes into focus when an
 * agent closes another one. A press on the terminal itself always takes the keyboard.
 */
export const focusTerminal = (paneId: string): void => {
  const isCovered = document.querySelector('[role="dialog"], [role="menu"], [aria-modal="true"]');
  if (takesText(document.activeElement) || isCovered) return;
  entries.get(paneId)?.terminal.focus();
};

/**
 * For a press on a button of the pane in focus: it would take the keyboard, what the person types on be lost, and a blank
 * undo the press. The keyboard stays where they write, or else goes to the pane.
 */
export const keepKeyboard = (event: Pick<MouseEvent, 'preventDefault'>): void => {
  if (takesText(document.activeElement)) event.preventDefault();
  else requestAnimationFrame(() => followFocus(useApp.getState().focusedPaneId ?? ''));
};
