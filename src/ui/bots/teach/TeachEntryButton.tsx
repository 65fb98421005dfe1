/** Leads from the gallery to teaching. */
export function TeachEntryButton(_props: { onClick: () => void }) {
  return null;
}
