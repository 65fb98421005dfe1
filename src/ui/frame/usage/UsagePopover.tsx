import type { ProviderSubscriptionUsage } from '@halvek/shared/domain/subscriptionUsage';
import { RefreshCw } from 'lucide-react';
import { type RefObject, useEffect, useRef } from 'react';
import { Button, type DismissReason, IconButton, useDismiss, useTicker } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';
import { useCliUsage, useCliUsageRefreshing } from './cliUsage.ts';
import { inProviderOrder } from './quota.ts';
import { UsageProviderRow } from './UsageProviderRow.tsx';
import { updatedAgoLabel } from './usageText.ts';

const TICK_MS = 5000;

interface UsagePopoverProps {
  /** The chips and this popover: a press elsewhere closes it. */
  anchorRef: RefObject<HTMLElement | null>;
  providers: readonly ProviderSubscriptionUsage[];
  onClose: (reason: DismissReason) => void;
}

/** Every quota of every provider. */
export function UsagePopover({ anchorRef, providers, onClose }: UsagePopoverProps) {
  const t = useText();
  const now = useTicker(TICK_MS);
  const refreshing = useCliUsageRefreshing();
  const panel = useRef<HTMLDivElement>(null);
  useDismiss(anchorRef, true, onClose);
  useEffect(() => panel.current?.focus(), []);

  const rows = inProviderOrder(providers);
  const latest = Math.max(0, ...rows.map(({ fetchedAt }) => fetchedAt));
  return (
    <div ref={panel} className="menu usage-popover" role="dialog" aria-label={t('usage.popoverTitle')} tabIndex={-1}>
      <h2>{t('usage.popoverTitle')}</h2>
      <div className="usage-rows">
        {rows.map((usage) => (
          <UsageProviderRow key={usage.adapter} usage={usage} now={now} size="compact" />
        ))}
      </div>
      <footer className="row">
        <span className="grow dim text-11">{latest > 0 ? updatedAgoLabel(latest, now, t) : t('common.loading')}</span>
        <IconButton
          label={t('usage.refresh')}
          disabled={refreshing}
          onClick={() => void useCliUsage.getState().refresh()}
        >
          <RefreshCw className={`icon ${refreshing ? 'animate-spin' : ''}`} />
        </IconButton>
        <Button
          onClick={() => {
            useApp.getState().setScreen('subscriptions');
            onClose('outside');
          }}
        >
          {t('usage.viewDetails')}
        </Button>
      </footer>
    </div>
  );
}
