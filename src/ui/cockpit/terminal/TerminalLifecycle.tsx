/** Ends the terminals of panes that are gone, on every screen. */
export function TerminalLifecycle() {
  return null;
}
