import { accentFor } from '@halvek/adapters/specs';
import type { Pane } from '@halvek/shared/domain/pane';
import { type ClipboardEvent, type DragEvent, type KeyboardEvent, memo, type MouseEvent, useCallback } from 'react';
import { goToEnd } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { closePane } from '../../store/panes.ts';
import { PaneBrowser } from '../browser/PaneBrowser.tsx';
import { PaneQuickInput } from '../terminal/PaneQuickInput.tsx';
import { PaneTerminal } from '../terminal/PaneTerminal.tsx';
import { keepKeyboard } from '../terminal/terminals.ts';
import { PaneFooter } from './PaneFooter.tsx';
import { PaneHeader } from './PaneHeader.tsx';

const isBar = (target: EventTarget) =>
  target instanceof Element && target.closest('.pane-head, .pane-foot button') !== null;

const goToLineBelow = (pane: Element) => {
  const line = pane.querySelector<HTMLTextAreaElement>('.quick textarea');
  line?.focus();
  goToEnd(line);
};

/**
 * A maestro's words are no terminal: what is typed or pasted there is meant for the line below, as in any chat, and no
 * program waits for Ctrl+C, which copies.
 */
const writeBelow = (event: KeyboardEvent) => {
  const { key, ctrlKey, altKey, metaKey, target, currentTarget } = event;
  const command = ctrlKey || metaKey ? key.toLowerCase() : undefined;
  const writes = command ? command === 'v' : key.length === 1 || key === 'Dead' || key === 'Process';
  if (altKey || !(writes || command === 'c') || !(target as Element).closest('.term')) return;
  event.stopPropagation(); // the terminal would keep it
  if (writes) goToLineBelow(currentTarget);
};

/** The mouse pastes, too: by its middle button, or a menu. */
const pasteBelow = (event: ClipboardEvent) => {
  if (!(event.target as Element).closest('.term')) return;
  event.preventDefault();
  event.stopPropagation();
  goToLineBelow(event.currentTarget);
  document.execCommand('insertText', false, event.clipboardData.getData('text/plain')); // as if typed: it can be undone
};

/** Files that are dropped on the terminal itself, as on any other, go with what is then written in the line below. */
const dropBelow = ({ currentTarget, target, dataTransfer }: DragEvent) => {
  const line = currentTarget.querySelector('.quick-area');
  if (!line || line.contains(target as Node) || dataTransfer.files.length === 0) return;
  line.dispatchEvent(new globalThis.DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
  goToLineBelow(currentTarget);
};

/** One pane: who works in it, what it shows, and a line to write to it. */
export const PaneFrame = memo(function PaneFrame({ pane }: { pane: Pane }) {
  const { id, engine, status } = pane;
  const isFocused = useApp((state) => state.focusedPaneId === id);
  const isMaximized = useApp((state) => state.maximizedPaneId === id);
  const accent = useApp(
    (state) => state.catalog?.agents.find((agent) => agent.id === pane.agentId)?.accent ?? accentFor(pane.adapter),
  );
  const close = useCallback(() => closePane(id), [id]);
  const isTranscript = engine === 'maestro' || engine === 'halvek';
  const press = (event: MouseEvent) => {
    if (!isFocused) useApp.getState().focusPane(id); // its terminal then gets the keyboard
    else if (event.target === event.currentTarget || isBar(event.target)) keepKeyboard(event);
  };
  return (
    <section
      className={`pane ${isFocused ? 'is-focused' : ''}`}
      style={{ '--agent': accent }}
      data-status={status}
      aria-label={pane.label}
      onMouseDownCapture={press} // programs with a mouse of their own keep the press
      onDrop={(event) => {
        if (!isFocused) useApp.getState().focusPane(id);
        dropBelow(event);
      }}
      {...(isTranscript && { onKeyDownCapture: writeBelow, onPasteCapture: pasteBelow })}
    >
      <PaneHeader
        pane={pane}
        accent={accent}
        maximized={isMaximized}
        onClose={close}
        onToggleMaximize={() => useApp.getState().toggleMaximize(id)}
      />
      {engine === 'browser' ? (
        <PaneBrowser paneId={id} workspaceId={pane.workspaceId} missionId={pane.missionId} />
      ) : (
        <PaneTerminal paneId={id} focused={isFocused} />
      )}
      <PaneQuickInput pane={pane} accent={accent} />
      <PaneFooter pane={pane} />
    </section>
  );
});
