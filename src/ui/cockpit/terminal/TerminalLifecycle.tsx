import { useEffect } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useApp } from '../../store/app.ts';
import { pruneTerminals, watchForClosedPanes } from './terminals.ts';

/** Ends the terminals of panes that are gone, on every screen. */
export function TerminalLifecycle() {
  const ids = useApp(useShallow((state) => state.panes.map(({ id }) => id)));
  useEffect(() => pruneTerminals(new Set(ids)), [ids]);
  useEffect(watchForClosedPanes, []);
  return null;
}
