import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import { type EconomyBucket, formatTokens } from '@halvek/shared/domain/economy';
import { formatUsd } from '@halvek/shared/domain/pricing';
import { CreditCard } from 'lucide-react';
import { ADAPTER_COLOR, PROVIDER_ORDER, summarize } from '../frame/usage/index.ts';
import { EvuPlanUsage } from '../settings/credits/EvuPlanUsage.tsx';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { capitalised, claudeBillingLine, planLabel, usePaneUsage } from './figures.ts';
import { HomeSection, Nothing } from './parts.tsx';

/** What the app's own panes and bots have used of each account. */
export function SubscriptionsSection() {
  const t = useText();
  const clis = useApp((state) => state.clis).filter(({ adapter }) => PROVIDER_ORDER.includes(adapter));
  const billing = useApp((state) => state.billing);
  const { byAdapter } = summarize(usePaneUsage());
  return (
    <HomeSection icon={CreditCard} title={t('home.subscriptions.title')} hint={t('home.subscriptions.hint')}>
      {clis.length === 0 && <Nothing>{t('home.subscriptions.empty')}</Nothing>}
      <div className="grid grid-cols-1 gap-2 empty:hidden md:grid-cols-3">
        {clis.map((cli) => (
          <SubscriptionCard
            key={cli.adapter}
            cli={cli}
            usage={byAdapter[cli.adapter]}
            billingLine={cli.adapter === 'claude' && claudeBillingLine(t, billing)}
          />
        ))}
      </div>
      <EvuPlanUsage className="" />
    </HomeSection>
  );
}

interface SubscriptionCardProps {
  cli: CliInfo;
  usage: EconomyBucket | undefined;
  billingLine: string | false;
}

function SubscriptionCard({
  cli: { adapter, installed, loggedIn, accountLabel },
  usage,
  billingLine,
}: SubscriptionCardProps) {
  const t = useText();
  const trouble = installed
    ? loggedIn === false && t('home.subscriptions.loggedOut')
    : t('home.subscriptions.notInstalled');
  return (
    <div className="card grid-cols-1 content-start">
      <div className="row">
        <i className="dot" style={{ '--tone': ADAPTER_COLOR[adapter] }} />
        <h3>{capitalised(adapter)}</h3>
        <span className={`ml-auto text-11 ${trouble ? 'warn' : 'cut dim'}`} title={accountLabel ?? undefined}>
          {trouble || planLabel(accountLabel) || '—'}
        </span>
      </div>
      <p className="row wrap justify-between gap-y-0">
        <span className="label">{t('home.subscriptions.usage')}</span>
        <span className="num ink">
          {formatTokens(usage?.tokens ?? 0)} · {formatUsd(usage?.usd ?? 0)}
        </span>
      </p>
      {billingLine && <p className="faint text-11">{billingLine}</p>}
    </div>
  );
}
