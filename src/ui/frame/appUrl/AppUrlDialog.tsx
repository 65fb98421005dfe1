/** The dialog that asks where the app of a workspace runs. */
export function AppUrlDialog() {
  return null;
}
