/** The line that tells how much memory is left. */
export function MemoryPressureReadout() {
  return null;
}
