import type { ReactNode } from 'react';

/** One labelled line of a card, or of the inspector. */
export function HopRow({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="hop-row">
      <span>{label}</span>
      <div>{children}</div>
    </div>
  );
}
