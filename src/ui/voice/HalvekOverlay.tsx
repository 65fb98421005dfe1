/** The assistant that floats above every screen. */
export function HalvekOverlay() {
  return null;
}
