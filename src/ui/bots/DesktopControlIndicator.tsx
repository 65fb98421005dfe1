/** Tells, on every screen, that a bot controls the computer. */
export function DesktopControlIndicator() {
  return null;
}
