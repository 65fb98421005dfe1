import { METRIC_HIGHER_IS_BETTER, type MetricDelta } from '@halvek/shared/domain/evolution/execution';
import type { EvolutionCompareView } from '@halvek/shared/domain/evolution/views';
import { useText } from '../texts.ts';
import { formatDelta, formatMetric, orderDeltas } from '../vocabulary/format.ts';
import { MetricDeltaView } from '../widgets/Delta.tsx';

const TINT = { regression: 'border-error bg-error/8', gain: 'border-transparent bg-accent/5' };

interface BeforeAfterProps {
  deltas: readonly MetricDelta[];
  from: { label: string; runs: number };
  to: { label: string; runs: number };
  title?: string | undefined;
}

export function BeforeAfter({ deltas, from, to, title: given }: BeforeAfterProps) {
  const t = useText();
  const title = given ?? t('evolution.beforeAfter.title');
  const rows = orderDeltas(deltas);

  const row = (change: MetricDelta) => {
    const { metric: key, direction } = change;
    const metric = t(`evolution.metric.${key}`);
    const [before, after] = [formatMetric(key, change.before), formatMetric(key, change.after)];
    const tip = t('evolution.beforeAfter.tip', {
      metric,
      before,
      after,
      delta: formatDelta(change),
      nFrom: from.runs,
      nTo: to.runs,
    });
    return (
      <div
        key={key}
        role="row"
        title={METRIC_HIGHER_IS_BETTER[key] ? tip : `${tip} ${t('evolution.beforeAfter.lowerBetter')}`}
        className={`col-span-full grid h-7 grid-cols-subgrid items-center border-l-2 pr-3 pl-2.5 ${direction === 'regression' || direction === 'gain' ? TINT[direction] : 'border-transparent'}`}
      >
        <span role="rowheader" className="cut">
          {metric}
        </span>
        <span role="cell" className="num dim text-right">
          {before}
        </span>
        <span className="faint text-center" aria-hidden>
          →
        </span>
        <span role="cell" className="num ink text-right">
          {after}
        </span>
        <span role="cell" className="flex pl-2">
          <MetricDeltaView change={change} />
        </span>
      </div>
    );
  };

  return (
    <section className="evo-card overflow-x-auto pb-2">
      <header className="row wrap min-h-10 gap-y-0 px-3">
        <h3>{title}</h3>
        <span className="num dim">
          {from.label} → {to.label}
        </span>
        <span className="dim ml-auto text-11">{t('evolution.beforeAfter.n', { from: from.runs, to: to.runs })}</span>
      </header>
      {rows.length === 0 ? (
        <p className="dim px-3 pb-1">{t('evolution.beforeAfter.empty')}</p>
      ) : (
        <div
          role="table"
          aria-label={title}
          className="grid grid-cols-[minmax(120px,1fr)_64px_16px_64px_minmax(112px,max-content)] gap-x-2"
        >
          {rows.map(row)}
        </div>
      )}
    </section>
  );
}

export function ComparedMetrics({ comparison, title }: { comparison: EvolutionCompareView; title?: string }) {
  const { deltas, from, to, fromFitness, toFitness } = comparison;
  return (
    <BeforeAfter
      deltas={deltas}
      from={{ label: from.label, runs: fromFitness.metrics.sampleSize }}
      to={{ label: to.label, runs: toFitness.metrics.sampleSize }}
      title={title}
    />
  );
}
