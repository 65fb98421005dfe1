/** The line that tells of a new version. */
export function UpdateNotice() {
  return null;
}
