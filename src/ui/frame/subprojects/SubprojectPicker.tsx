/** The choice of a project when the opened folder only holds some. */
export function SubprojectPicker() {
  return null;
}
