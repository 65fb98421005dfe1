/** The dialog that pairs a phone. */
export function SyncMobileModal() {
  return null;
}
