import type { RefObject } from 'react';

/** How much of each subscription is used. They fold into one where `spacerRef` leaves no room. */
export function UsageChipCluster(_props: { spacerRef?: RefObject<HTMLElement | null> }) {
  return null;
}
