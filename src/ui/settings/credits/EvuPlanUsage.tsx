import type { EvuUsageSummary } from '@halvek/shared/domain/subscriptionUsage';
import { useEffect } from 'react';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';
import { formatCreditsFull, formatResetDate } from './credits.ts';

/** The card that asks for its numbers whenever it is shown. */
export function EvuPlanUsage({ className = 'settings-block' }: { className?: string }) {
  const usage = useApp((state) => state.evuUsage);
  const asOf = useApp((state) => state.evuUsageAsOf);
  useEffect(() => {
    let shown = true;
    evu.app.evuUsageSummary().then(
      (summary) => shown && useApp.getState().setEvuUsage(summary),
      () => {}, // the last good numbers stay, with their time
    );
    return () => {
      shown = false;
    };
  }, []);
  return (
    <div className={className}>
      <EvuPlanUsageCard usage={usage} asOf={asOf} />
    </div>
  );
}

/** What is left of the credits of our own agent's plan. */
export function EvuPlanUsageCard({ usage, asOf }: { usage: EvuUsageSummary | null; asOf: string | null }) {
  const t = useText();
  return (
    <section className="card" style={{ '--tone': 'var(--color-agent-evu)' }}>
      <h3 className="row">
        <i className="dot" />
        {t('home.subscriptions.evuPlanTitle')}
      </h3>
      {usage ? <Numbers usage={usage} /> : <p className="dim">{t('home.subscriptions.evuNoData')}</p>}
      {asOf && (
        <p className="faint">{t('home.subscriptions.evuAsOf', { time: new Date(asOf).toLocaleTimeString() })}</p>
      )}
    </section>
  );
}

function Numbers({ usage }: { usage: EvuUsageSummary }) {
  const t = useText();
  const { used, budget, remaining, perAlias = {}, inputTokens, cachedInputTokens } = usage;
  const date = formatResetDate(usage.resetsAt);
  const exhausted = remaining <= 0;
  const left = budget > 0 ? Math.min(100, Math.max(0, (remaining / budget) * 100)) : 0;
  const aliases = Object.entries(perAlias);
  return (
    <>
      <p className="row justify-between">
        <span className="label">{t('home.subscriptions.usage')}</span>
        <span className="num ink">
          {exhausted
            ? t('home.subscriptions.evuQuotaExhausted', { date })
            : t('home.subscriptions.evuQuotaRemaining', {
                remaining: formatCreditsFull(remaining),
                budget: formatCreditsFull(budget),
              })}
        </span>
      </p>
      <div className="progress">
        <i style={{ '--value': `${left}%` }} />
      </div>
      <p className="row justify-between dim">
        <span>{t('home.subscriptions.evuCredits', { count: formatCreditsFull(used) })}</span>
        {!exhausted && <span>{date}</span>}
      </p>
      {aliases.length > 0 && (
        <p className="row wrap num dim">
          {aliases.map(([alias, credits]) => (
            <span key={alias}>
              {alias}: {formatCreditsFull(credits)}
            </span>
          ))}
        </p>
      )}
      {(inputTokens !== undefined || cachedInputTokens !== undefined) && (
        <p className="row wrap num dim">
          {inputTokens !== undefined && <span>input: {inputTokens}</span>}
          {cachedInputTokens !== undefined && <span>cache: {cachedInputTokens}</span>}
        </p>
      )}
    </>
  );
}
