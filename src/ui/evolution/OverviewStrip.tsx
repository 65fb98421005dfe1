import type { EvolutionOverview } from '@halvek/shared/domain/evolution/views';
import { CircleCheck, CircleX, Power, Settings2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { Badge, IconButton, Skeleton } from '../kit/index.ts';
import { openSettings } from './data/store.ts';
import { useText } from './texts.ts';
import { formatScore } from './vocabulary/format.ts';
import { MODE_ICON, toneColor } from './vocabulary/styles.ts';
import { BusyDot, FILLED_BADGE } from './widgets/Badges.tsx';
import { PctDelta } from './widgets/Delta.tsx';

export function OverviewStrip({ overview, loading }: { overview: EvolutionOverview | null; loading: boolean }) {
  const t = useText();
  const stats = overview?.stats;
  const isOff = overview?.enabled === false;

  const cell = (label: string, caption: string | null, figure: ReactNode) => (
    <div className="grid min-w-0 content-start gap-0.5 border-r border-line px-4 py-2 @max-4xl:nth-[-n+3]:border-b @max-4xl:nth-[3n]:border-r-0 @4xl:content-center @6xl:content-start">
      <span className="label cut" title={label}>
        {label}
      </span>
      <span className="row ink h-6 gap-1.5 font-mono text-16">{loading ? <Skeleton className="w-10" /> : figure}</span>
      {caption && (
        <span className="faint hidden text-10 @6xl:line-clamp-2" title={caption}>
          {caption}
        </span>
      )}
    </div>
  );
  const hasPromoted = Boolean(stats && stats.successful + (stats.rolledBack ?? 0) > 0);
  const measured = (pct: number | null | undefined, caption: string) =>
    pct === null ? t(hasPromoted ? 'evolution.overview.needsRuns' : 'evolution.overview.needsPromoted') : caption;
  const promotedPct = stats?.evolutions ? formatScore((stats.successful / stats.evolutions) * 100) : null;
  const rolledBack = stats?.rolledBack ? ` · ${t('evolution.overview.rolledBack', { count: stats.rolledBack })}` : '';

  return (
    <>
      <div
        className={`grid flex-none grid-cols-3 border-b border-line @4xl:min-h-17 @4xl:grid-cols-[repeat(6,minmax(0,1fr))_auto] ${isOff ? 'opacity-60' : ''}`}
      >
        {cell(
          t('evolution.overview.evolving'),
          overview && t('evolution.overview.observed', { count: overview.agents.length }),
          <>
            {Boolean(stats?.agentsEvolving) && <BusyDot />}
            {formatScore(stats?.agentsEvolving)}
          </>,
        )}
        {cell(
          t('evolution.overview.evolutions'),
          promotedPct && t('evolution.overview.promotedPct', { pct: promotedPct }),
          formatScore(stats?.evolutions),
        )}
        {cell(
          t('evolution.overview.successful'),
          t('evolution.overview.promoted') + rolledBack,
          <>
            {formatScore(stats?.successful)}
            <CircleCheck className="icon icon-12 accent" aria-hidden />
          </>,
        )}
        {cell(
          t('evolution.overview.rejected'),
          t('evolution.overview.notPromoted'),
          <>
            {formatScore(stats?.rejected)}
            <CircleX className="icon icon-12 error" aria-hidden />
          </>,
        )}
        {cell(
          t('evolution.overview.improvement'),
          measured(stats?.avgImprovementPct, t('evolution.overview.vsParent')),
          <PctDelta pct={stats?.avgImprovementPct ?? null} />,
        )}
        {cell(
          t('evolution.overview.cost'),
          measured(stats?.costReductionPct, t('evolution.overview.perRun')),
          <PctDelta pct={stats?.costReductionPct ?? null} invertArrow />,
        )}
        <div className="row px-4 py-2 @max-4xl:col-span-3 @max-4xl:border-t @max-4xl:border-line">
          {overview && <ModeChip overview={overview} />}
          <IconButton label={t('evolution.settings.title')} onClick={openSettings}>
            <Settings2 className="icon" />
          </IconButton>
        </div>
      </div>
      {isOff && (
        <div className="banner flex-none">
          <Power className="icon" aria-hidden />
          <span>
            <strong>{t('evolution.off.title')}</strong> — {t('evolution.off.body')}
          </span>
          <button type="button" className="evo-link" onClick={openSettings}>
            {t('evolution.off.turnOn')}
          </button>
        </div>
      )}
    </>
  );
}

/** How much agents may change by themselves. */
function ModeChip({ overview: { autonomy, enabled } }: { overview: EvolutionOverview }) {
  const t = useText();
  const mode = enabled ? autonomy : 'off';
  const Icon = enabled ? MODE_ICON[autonomy] : Power;
  return (
    <button type="button" className="row h-6" title={t('evolution.settings.title')} onClick={openSettings}>
      <Badge
        accent={mode === 'suggest' ? toneColor('accent') : undefined}
        className={mode === 'autonomous' ? FILLED_BADGE : ''}
      >
        <Icon className="icon" aria-hidden />
        {t(`evolution.mode.${mode}`)}
      </Badge>
    </button>
  );
}
