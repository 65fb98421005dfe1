import { useEffect, useRef, type KeyboardEvent } from 'react';
import { useText } from '../../texts.ts';
import { loadEmulator } from './emulator.ts';
import { hostTerminal } from './hostTerminal.ts';
import { focusTerminal } from './terminals.ts';

export interface PaneTerminalProps {
  paneId: string;
  focused: boolean;
}

/** What the pane's program shows. */
export function PaneTerminal({ paneId, focused }: PaneTerminalProps) {
  const t = useText();
  const host = useRef<HTMLDivElement>(null);
  const isFocused = useRef(focused);
  useEffect(() => {
    isFocused.current = focused;
    if (!focused) return;
    // After the press that chose this pane: it may have gone into a field.
    const frame = requestAnimationFrame(() => focusTerminal(paneId));
    return () => cancelAnimationFrame(frame);
  }, [paneId, focused]);
  useEffect(() => {
    let end: (() => void) | undefined;
    let isGone = false;
    void loadEmulator().then(() => {
      if (isGone || !host.current) return; // React takes the element away before it ends the effect
      end = hostTerminal(paneId, host.current, isFocused.current);
      if (isFocused.current) focusTerminal(paneId);
    });
    return () => {
      isGone = true;
      end?.();
    };
  }, [paneId]);
  /** Tab passes by terminals, as their programs need that key themselves. Enter goes into one, Shift+Escape out. */
  const enter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.target !== host.current) return;
    event.preventDefault();
    focusTerminal(paneId);
  };
  return (
    <div
      ref={host}
      className="term"
      role="group"
      aria-label={t('pane.terminal')}
      aria-description={t('pane.terminalKeys')}
      tabIndex={0}
      onKeyDown={enter}
    />
  );
}
