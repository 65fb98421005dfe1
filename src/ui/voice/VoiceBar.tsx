/** Dictation to the focused pane or the maestro. */
export function VoiceBar() {
  return null;
}
