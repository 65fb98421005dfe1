import { useEffect, useRef, type KeyboardEvent, type MouseEvent } from 'react';
import { useText } from '../../texts.ts';
import { loadEmulator } from './emulator.ts';
import { hostTerminal } from './hostTerminal.ts';
import { focusTerminal, followFocus } from './terminals.ts';

interface PaneTerminalProps {
  paneId: string;
  focused: boolean;
}

const KEYS: Record<string, string> = { Enter: '\r', Backspace: '\x7f', Tab: '\t' };
/** What a key writes. */
const textOf = ({ key, shiftKey, ctrlKey, altKey, metaKey }: KeyboardEvent): string | undefined => {
  if (ctrlKey || altKey || metaKey || (key === 'Tab' && shiftKey)) return;
  return key.length === 1 ? key : KEYS[key];
};

/** What the pane's program shows. */
export function PaneTerminal({ paneId, focused }: PaneTerminalProps) {
  const t = useText();
  const host = useRef<HTMLDivElement>(null);
  const isFocused = useRef(focused);
  /** From a press on the empty place until the emulator is there, which takes seconds on a busy machine. */
  const isTypedInto = useRef(false);
  useEffect(() => {
    isFocused.current = focused;
    if (!focused) return;
    // After the press that chose this pane: it may have gone into a field.
    const frame = requestAnimationFrame(() => followFocus(paneId));
    return () => cancelAnimationFrame(frame);
  }, [paneId, focused]);
  useEffect(() => {
    let end: (() => void) | undefined;
    let isGone = false;
    void loadEmulator().then(() => {
      if (isGone || !host.current) return; // React takes the element away before it ends the effect
      end = hostTerminal(paneId, host.current, isFocused.current);
      isTypedInto.current = false;
      if (isFocused.current) followFocus(paneId);
    });
    return () => {
      isGone = true;
      end?.();
    };
  }, [paneId]);
  const press = ({ currentTarget }: MouseEvent) => {
    isTypedInto.current = !currentTarget.hasChildNodes();
  };
  /** Tab passes by terminals, as their programs need that key themselves. Enter goes into one, Shift+Escape out. */
  const type = (event: KeyboardEvent) => {
    if (event.target !== host.current) return;
    const text = isTypedInto.current && textOf(event);
    // Without an arrow key before it, Enter would choose another answer: after what we can't pass on, nothing is.
    if (!text && !/^(Shift|Control|Alt|AltGraph|Meta|CapsLock)$/.test(event.key)) isTypedInto.current = false;
    if (text) evu.pane.write(paneId, text).catch(() => {}); // without its first letters, it would be another command
    else if (event.key === 'Enter') focusTerminal(paneId);
    else return;
    event.preventDefault();
  };
  return (
    <div
      ref={host}
      className="term"
      role="group"
      aria-label={t('pane.terminal')}
      aria-description={t('pane.terminalKeys')}
      tabIndex={0}
      onMouseDown={press}
      onBlur={() => (isTypedInto.current = false)}
      onKeyDown={type}
    />
  );
}
