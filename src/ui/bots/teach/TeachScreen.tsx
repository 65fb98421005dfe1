/** Where the person shows a task once, and keeps the skills that come of it. */
export function TeachScreen(_props: { onClose: () => void }) {
  return null;
}
