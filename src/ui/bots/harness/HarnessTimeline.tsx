import type { BotHarnessRun } from '@halvek/shared/domain/bot/harness';
import { fmtDate } from '../../kit/index.ts';
import { RESULT_TONE } from '../schedules/pieces.tsx';
import { useText } from '../texts.ts';
import { sparklinePoints, timelineSeries } from './layout.ts';

const OPS = [
  ['added', '+'],
  ['updated', '~'],
  ['confirmed', '✓'],
  ['removed', '−'],
  ['rejected', '⊘'],
] as const;

export function HarnessTimeline({ runs }: { runs: readonly BotHarnessRun[] }) {
  const t = useText();
  const totals = timelineSeries(runs);
  const points = sparklinePoints(totals, 240, 40);
  const last = points.at(-1);
  const growth = t('bots.harness.timeline.growth', { count: totals.at(-1) ?? 0 });
  return (
    <section aria-label={t('bots.harness.timeline.title')}>
      <header className="row mb-2 items-end gap-3">
        <h3 className="label grow">{t('bots.harness.timeline.title')}</h3>
        {last && (
          <>
            <svg width={240} height={40} className="accent overflow-visible" role="img" aria-label={growth}>
              <polyline points={points.join(' ')} className="mind-link" strokeWidth={1.5} strokeLinejoin="round" />
              <circle cx={last[0]} cy={last[1]} r={3} fill="currentColor" />
            </svg>
            <span className="dim">{growth}</span>
          </>
        )}
      </header>
      {!last && <p className="dim">{t('bots.harness.timeline.empty')}</p>}
      <ol>
        {runs
          .map((run, index) => (
            <li key={index} className="row wrap gap-x-3 border-t border-line py-1.5">
              <i className={`size-1.5 rounded-full bg-current ${RESULT_TONE[run.status]}`} />
              <span className="num ink w-9">#{run.runNumber}</span>
              <time className="num dim w-36">{fmtDate(run.at, t.locale, 'short')}</time>
              <span className={`w-28 ${RESULT_TONE[run.status]}`}>{t(`bots.schedules.status.${run.status}`)}</span>
              <span className="dim w-24">{t(`bots.harness.trigger.${run.trigger}`)}</span>
              <span className="row num" role="group" aria-label={t('bots.harness.timeline.counts')}>
                {OPS.map(([op, sign]) => (
                  <span
                    key={op}
                    className={run[op] === 0 ? 'faint' : op === 'rejected' ? 'error' : 'ink'}
                    title={t(`bots.harness.op.${op}`)}
                  >
                    {sign}
                    {run[op]}
                  </span>
                ))}
              </span>
              <span className="dim ml-auto">{t('bots.harness.timeline.injected', { count: run.injectedFacts })}</span>
            </li>
          ))
          .toReversed()}
      </ol>
    </section>
  );
}
