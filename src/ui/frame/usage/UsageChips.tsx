import type { ProviderSubscriptionUsage, SubscriptionWindow } from '@halvek/shared/domain/subscriptionUsage';
import { Gauge } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { useText } from '../../texts.ts';
import { MiniBar } from './Bars.tsx';
import { useCliUsage } from './cliUsage.ts';
import { ADAPTER_COLOR } from './economy.ts';
import {
  clampPct,
  isStale,
  sessionWindow,
  tightestWeeklyWindow,
  toneForUtilization,
  type UsageTone,
  worstTone,
} from './quota.ts';
import { chipTooltip, providerName } from './usageText.ts';

type OnClick = (event: MouseEvent<HTMLButtonElement>) => void;

interface ProviderChipProps {
  usage: ProviderSubscriptionUsage;
  onClick?: OnClick;
  open?: boolean;
  /** One of the copy that only takes up its width. */
  measuring?: boolean;
}

/** A provider's session above its tightest longer quota. */
export function ProviderChip({ usage, onClick, open, measuring = false }: ProviderChipProps) {
  const t = useText();
  const now = useCliUsage((state) => state.receivedAt);
  const { adapter, windows } = usage;
  const bars = [sessionWindow(windows), tightestWeeklyWindow(windows)].map((window) =>
    clampPct(window?.utilization ?? 0),
  );
  const content = (
    <>
      <i className="dot" style={{ '--tone': ADAPTER_COLOR[adapter] }} />
      <span className="bars">
        {bars.map((pct, index) => (
          <MiniBar key={index} pct={pct} tone={toneForUtilization(pct)} />
        ))}
      </span>
      {isStale(usage) && <StaleDot />}
    </>
  );
  if (measuring) return <span className="usage-chip">{content}</span>;
  return (
    <Chip
      label={chipTooltip(usage, providerName(t, adapter), now, t)}
      stale={isStale(usage)}
      open={open}
      onClick={onClick}
    >
      {content}
    </Chip>
  );
}

interface AggregateChipProps {
  visible: readonly ProviderSubscriptionUsage[];
  label: string;
  onClick: OnClick;
  open?: boolean;
}

const AGGREGATE_COLOR: Readonly<Record<UsageTone, string>> = { normal: 'dim', warning: 'warn', critical: 'error' };

/** All providers as one, for a narrow bar. */
export function AggregateChip({ visible, label, onClick, open }: AggregateChipProps) {
  const windows: (SubscriptionWindow | null)[] = visible.flatMap((usage) => [
    sessionWindow(usage.windows),
    tightestWeeklyWindow(usage.windows),
  ]);
  const tone = worstTone(windows.flatMap((window) => (window ? toneForUtilization(window.utilization) : [])));
  const stale = visible.some(isStale);
  return (
    <Chip label={label} stale={stale} open={open} onClick={onClick}>
      <Gauge className={`icon ${AGGREGATE_COLOR[tone]}`} />
      {stale && <StaleDot />}
    </Chip>
  );
}

const StaleDot = () => <i className="dot dot-4" style={{ '--tone': 'var(--color-warn)' }} />;

interface ChipProps {
  label: string;
  stale: boolean;
  open?: boolean | undefined;
  onClick?: OnClick | undefined;
  children: ReactNode;
}

function Chip({ label, stale, open, onClick, children }: ChipProps) {
  return (
    <button
      type="button"
      className={`usage-chip ${stale ? 'is-stale' : ''}`}
      title={label}
      aria-label={label}
      aria-haspopup="dialog"
      aria-expanded={open}
      onClick={onClick}
    >
      {children}
    </button>
  );
}
