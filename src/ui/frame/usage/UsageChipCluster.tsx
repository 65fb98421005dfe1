import { type MouseEvent, type RefObject, useRef, useState } from 'react';
import type { DismissReason } from '../../kit/index.ts';
import { useSuspendNativeViews } from '../../store/nativeViews.ts';
import { useText } from '../../texts.ts';
import { useCliUsageProviders } from './cliUsage.ts';
import { inProviderOrder, isVisibleInBar } from './quota.ts';
import { AggregateChip, ProviderChip } from './UsageChips.tsx';
import { UsagePopover } from './UsagePopover.tsx';
import { useIsCompact } from './useIsCompact.ts';

/** How much of each subscription is used. The chips fold into one where `spacerRef` leaves no room. */
export function UsageChipCluster({ spacerRef }: { spacerRef?: RefObject<HTMLElement | null> }) {
  const t = useText();
  const providers = useCliUsageProviders();
  const visible = inProviderOrder(providers).filter(isVisibleInBar);
  const cluster = useRef<HTMLDivElement>(null);
  const measure = useRef<HTMLDivElement>(null);
  const opener = useRef<HTMLButtonElement>(null);
  const [openedBy, setOpenedBy] = useState<string | null>(null); // the chip, by its provider
  const isOpen = openedBy !== null && visible.length > 0;
  const compact = useIsCompact({ spacer: spacerRef, cluster, measure }, visible.length > 0);
  useSuspendNativeViews(isOpen);
  if (visible.length === 0) return null;

  const toggledBy = (chip: string) => ({
    open: openedBy === chip,
    onClick: ({ currentTarget }: MouseEvent<HTMLButtonElement>) => {
      opener.current = currentTarget;
      setOpenedBy(isOpen ? null : chip);
    },
  });
  const close = (reason: DismissReason) => {
    setOpenedBy(null);
    if (reason !== 'escape') return;
    const chip = opener.current?.isConnected ? opener.current : cluster.current?.querySelector('button');
    chip?.focus();
  };
  return (
    <div ref={cluster} className="bar-group usage">
      <div ref={measure} className="usage-measure" aria-hidden>
        {visible.map((usage) => (
          <ProviderChip key={usage.adapter} usage={usage} measuring />
        ))}
      </div>
      {compact ? (
        <AggregateChip visible={visible} label={t('usage.cluster')} {...toggledBy('all')} />
      ) : (
        visible.map((usage) => <ProviderChip key={usage.adapter} usage={usage} {...toggledBy(usage.adapter)} />)
      )}
      {isOpen && <UsagePopover anchorRef={cluster} providers={providers} onClose={close} />}
    </div>
  );
}
