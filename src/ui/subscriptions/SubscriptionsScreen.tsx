import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { ProviderSubscriptionUsage } from '@halvek/shared/domain/subscriptionUsage';
import { CreditCard, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import {
  ADAPTER_COLOR,
  inProviderOrder,
  isStale,
  providerName,
  REASON_VISIBLE_STATUSES,
  UsageProviderRow,
  useCliUsage,
} from '../frame/usage/index.ts';
import { Button, LoadingLines, ScreenHead, useTicker } from '../kit/index.ts';
import { useText } from '../texts.ts';

const TICK_MS = 30_000;

/** How much of each subscription is used. The workspace bar keeps the readings current. */
export function SubscriptionsScreen() {
  const t = useText();
  const { providers, loaded, refreshing, refresh } = useCliUsage();
  const now = useTicker(TICK_MS);
  const [selected, setSelected] = useState<AdapterId>('claude');
  const rows = inProviderOrder(providers);
  const shown = rows.find(({ adapter }) => adapter === selected) ?? rows[0];
  return (
    <>
      <ScreenHead icon={CreditCard} title={t('subscriptions.title')}>
        <Button size="xs" title={t('subscriptions.refresh')} disabled={refreshing} onClick={refresh}>
          <RefreshCw className={`icon icon-12 ${refreshing ? 'animate-spin' : ''}`} />
          {t('subscriptions.refresh')}
        </Button>
      </ScreenHead>
      <div className="flex min-h-0 flex-1">
        <nav
          className="grid w-64 flex-none grid-cols-1 content-start gap-2 overflow-y-auto border-r border-line p-4"
          aria-label={t('subscriptions.title')}
        >
          <p className="dim text-11">{t('subscriptions.subtitle')}</p>
          {!loaded && <LoadingLines />}
          {rows.map((usage) => (
            <ProviderCard
              key={usage.adapter}
              usage={usage}
              isSelected={usage.adapter === selected}
              onSelect={setSelected}
            />
          ))}
        </nav>
        <div className="page">
          <div className="page-column">{shown ? <UsageProviderRow usage={shown} now={now} /> : <LoadingLines />}</div>
        </div>
      </div>
    </>
  );
}

interface ProviderCardProps {
  usage: ProviderSubscriptionUsage;
  isSelected: boolean;
  onSelect: (adapter: AdapterId) => void;
}

function ProviderCard({ usage, isSelected, onSelect }: ProviderCardProps) {
  const t = useText();
  const { adapter, status, reason } = usage;
  const showsReason = reason && (isStale(usage) || REASON_VISIBLE_STATUSES.includes(status));
  const statusText = t(`usage.status.${status}`) + (showsReason ? ` — ${reason}` : '');
  return (
    <button
      type="button"
      className="card grid-cols-1 gap-0.5"
      aria-pressed={isSelected}
      onClick={() => onSelect(adapter)}
    >
      <span className="row">
        <i className="dot" style={{ '--tone': ADAPTER_COLOR[adapter] }} />
        <strong className="cut">{providerName(t, adapter)}</strong>
      </span>
      <span className={`text-11 wrap-anywhere ${status === 'error' ? 'warn' : 'dim'}`}>{statusText}</span>
    </button>
  );
}
