import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { ProviderSubscriptionUsage, SubscriptionWindow } from '@halvek/shared/domain/subscriptionUsage';
import { TriangleAlert } from 'lucide-react';
import { Badge } from '../../kit/index.ts';
import { type Lookup, useText } from '../../texts.ts';
import { ProgressBar } from './Bars.tsx';
import { ADAPTER_COLOR } from './economy.ts';
import { pace, type PaceResult } from './pace.ts';
import { clampPct, isExplained, isStale, REASON_VISIBLE_STATUSES, toneForUtilization } from './quota.ts';
import { paceText, providerName, resetLabel, staleness, windowLabel } from './usageText.ts';

interface UsageProviderRowProps {
  usage: ProviderSubscriptionUsage;
  now: number;
  /** Full and compact rows differ only in their spacing. */
  size?: 'full' | 'compact';
}

/** A provider's account with all its quotas, or why there are none. */
export function UsageProviderRow({ usage, now, size = 'full' }: UsageProviderRowProps) {
  const t = useText();
  const { adapter, plan, account, windows, credits } = usage;
  return (
    <section className={`usage-provider ${size === 'full' ? 'is-full' : ''}`}>
      <header className="row">
        <i className="dot" style={{ '--tone': ADAPTER_COLOR[adapter] }} />
        <h3>{providerName(t, adapter)}</h3>
        {plan && <Badge className="uppercase">{plan}</Badge>}
        <span className="cut grow dim text-right" title={account ?? undefined}>
          {account ?? t('subscriptions.accountUnknown')}
        </span>
      </header>
      {isExplained(usage.status) ? (
        <Explanation usage={usage} t={t} />
      ) : windows.length === 0 ? (
        <p className="dim">{t('subscriptions.windowMissing')}</p>
      ) : (
        windows.map((window, index) => <UsageWindowRow key={index} adapter={adapter} window={window} now={now} />)
      )}
      {isStale(usage) && <p className="warn">{t('usage.stale', staleness(usage, now, t))}</p>}
      {credits?.unlimited ? (
        <p className="dim">{t('usage.creditsUnlimited')}</p>
      ) : (
        credits && credits.balance !== null && <p className="dim">{t('usage.credits', { balance: credits.balance })}</p>
      )}
    </section>
  );
}

function Explanation({ usage: { adapter, status, reason }, t }: { usage: ProviderSubscriptionUsage; t: Lookup }) {
  if (!isExplained(status)) return null;
  return (
    <div>
      <p className="flex items-start gap-1.5">
        {status === 'error' && <TriangleAlert className="icon icon-12 warn mt-0.5" />}
        {t(`usage.statusHint.${status}`, { provider: providerName(t, adapter) })}
      </p>
      {reason && REASON_VISIBLE_STATUSES.includes(status) && <p className="dim wrap-anywhere">{reason}</p>}
    </div>
  );
}

const PACE_COLOR: Readonly<Record<PaceResult['status'], string>> = {
  'on-pace': 'dim',
  'above-pace': 'warn',
  exhausted: 'error',
};

interface UsageWindowRowProps {
  adapter: AdapterId;
  window: SubscriptionWindow;
  now: number;
}

export function UsageWindowRow({ adapter, window, now }: UsageWindowRowProps) {
  const t = useText();
  const pct = clampPct(window.utilization);
  const result = pace(window, now);
  return (
    <div className="usage-window" data-adapter={adapter}>
      <p className="row justify-between">
        <span>{windowLabel(t, window)}</span>
        <span className="ink">{t('subscriptions.utilization', { percent: Math.round(pct) })}</span>
      </p>
      <ProgressBar pct={pct} tone={toneForUtilization(pct)} />
      <p className="usage-window-notes">
        <span className="faint">{resetLabel(window, now, t)}</span>
        {result && <span className={PACE_COLOR[result.status]}>{paceText(result, now, t.locale, t)}</span>}
      </p>
    </div>
  );
}
