import { type EconomyBucket, type EconomySummary, formatTokens } from '@halvek/shared/domain/economy';
import { formatUsd } from '@halvek/shared/domain/pricing';
import { Coins, TrendingDown } from 'lucide-react';
import {
  ADAPTER_COLOR,
  ADAPTER_ORDER,
  bucketList,
  economyInputs,
  summarize,
  TIER_COLOR,
  TIER_ORDER,
} from '../frame/usage/index.ts';
import { Badge } from '../kit/index.ts';
import { useText } from '../texts.ts';
import { capitalised, usePaneUsage } from './figures.ts';
import { HomeSection, Nothing, ThinBar } from './parts.tsx';

/** What the panes have cost, against the same tokens on one frontier model. */
export function EconomySection() {
  const t = useText();
  const panes = usePaneUsage();
  return (
    <HomeSection icon={Coins} title={t('home.economy.title')}>
      {economyInputs(panes).length > 0 ? (
        <Economy {...summarize(panes)} />
      ) : (
        <Nothing>{t('home.economy.empty')}</Nothing>
      )}
    </HomeSection>
  );
}

function Economy({ actualUsd, baselineUsd, savedUsd, savedPct, totalTokens, byTier, byAdapter }: EconomySummary) {
  const t = useText();
  const hasSaved = savedUsd > 0;
  const factor = baselineUsd > 0 ? actualUsd / baselineUsd : 0;
  return (
    <>
      <dl className="flex gap-8 py-1">
        <Stat label={t('home.economy.spent')} value={formatUsd(actualUsd)} big />
        <Stat label={t('home.economy.tokens')} value={formatTokens(totalTokens)} />
      </dl>
      <div className={`card flex ${hasSaved ? 'bg-accent/8' : ''}`}>
        <TrendingDown className={`icon mt-0.5 ${hasSaved ? 'accent' : 'dim'}`} />
        <div className="grow">
          <strong className="text-13">
            {hasSaved
              ? t('home.economy.pitch', { saved: formatUsd(savedUsd), pct: Math.round(savedPct) })
              : t('home.economy.pitchZero')}
          </strong>
          <p className="dim mt-0.5 text-11">{t('home.economy.pitchHint')}</p>
        </div>
      </div>
      <div className="grid gap-2 sm:grid-cols-2">
        <CostTile
          label={t('home.economy.baseline')}
          value={formatUsd(baselineUsd)}
          share={100}
          color="var(--color-faint)"
        />
        <CostTile
          label={t('home.economy.actual')}
          value={formatUsd(actualUsd)}
          share={Math.min(100, factor * 100)}
          color="var(--accent)"
          badge={factor > 1 && t('home.economy.overBaseline', { times: factor.toFixed(1) })}
        />
      </div>
      <div className="grid gap-2 md:grid-cols-2">
        <ShareBar
          title={t('home.economy.byTier')}
          segments={bucketList(byTier, TIER_ORDER).map((tier) => ({
            ...tier,
            label: t(`home.economy.tier.${tier.key}`),
            color: TIER_COLOR[tier.key],
          }))}
        />
        <ShareBar
          title={t('home.economy.byAdapter')}
          segments={bucketList(byAdapter, ADAPTER_ORDER).map((one) => ({
            ...one,
            label: capitalised(one.key),
            color: ADAPTER_COLOR[one.key],
          }))}
        />
      </div>
    </>
  );
}

function Stat({ label, value, big }: { label: string; value: string; big?: boolean }) {
  return (
    <div>
      <dt className="label">{label}</dt>
      <dd className={`num ink leading-7 ${big ? 'text-18' : 'text-14'}`}>{value}</dd>
    </div>
  );
}

interface CostTileProps {
  label: string;
  value: string;
  share: number;
  color: string;
  badge?: string | false;
}

function CostTile({ label, value, badge, ...bar }: CostTileProps) {
  return (
    <div className="card gap-1.5">
      <h3 className="label">{label}</h3>
      <p className="row">
        <span className="num ink text-16">{value}</span>
        {badge && <Badge accent="var(--color-warn)">{badge}</Badge>}
      </p>
      <ThinBar {...bar} />
    </div>
  );
}

type Segment = EconomyBucket & { key: string; label: string; color: string };

/** Who has used how many of the tokens. */
function ShareBar({ title, segments }: { title: string; segments: Segment[] }) {
  const total = segments.reduce((sum, { tokens }) => sum + tokens, 0);
  const percent = ({ tokens }: Segment) => (total > 0 ? (tokens / total) * 100 : 0);
  const detail = ({ tokens, usd }: Segment) => `${formatTokens(tokens)} · ${formatUsd(usd)}`;
  return (
    <div className="card content-start">
      <h3 className="label">{title}</h3>
      <div className="flex h-2 overflow-hidden rounded-4 bg-line" aria-hidden>
        {segments.map(
          (one) =>
            one.tokens > 0 && (
              <i key={one.key} title={detail(one)} style={{ width: `${percent(one)}%`, background: one.color }} />
            ),
        )}
      </div>
      <ul className="flex flex-wrap gap-x-4 gap-y-1 text-11">
        {segments.map((one) => (
          <li key={one.key} className={`row gap-1.5 ${one.tokens > 0 ? '' : 'faint'}`}>
            <i className="dot" style={{ '--tone': one.color }} />
            {one.label}
            <span className="num">{Math.round(percent(one))}%</span>
            {one.tokens > 0 && <span className="num faint max-lg:hidden">· {detail(one)}</span>}
          </li>
        ))}
      </ul>
    </div>
  );
}
