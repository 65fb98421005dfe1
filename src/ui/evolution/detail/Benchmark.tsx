import type { BenchmarkCaseResult, BenchmarkCaseSet } from '@halvek/shared/domain/evolution/candidate';
import type { EvolutionDetailView } from '@halvek/shared/domain/evolution/views';
import { ShieldAlert } from 'lucide-react';
import { useState } from 'react';
import { useText } from '../texts.ts';
import { NONE } from '../vocabulary/format.ts';
import { BusyDot } from '../widgets/Badges.tsx';
import { Bar } from '../widgets/FitnessBar.tsx';
import { type BenchmarkRow, benchmarkRows } from './benchmarkRows.ts';

const VERDICT_LOOK = { promote: 'accent', reject: 'error', needs_approval: 'warn' };
const TREND = { up: ['▲', 'accent'], down: ['▼', 'error'], same: ['≈', ''] } as const;
const RESULT = { pass: ['✓', 'accent'], fail: ['✕', 'error'], error: ['!', 'warn'] } as const;
const COLUMNS = 'grid grid-cols-[minmax(0,1fr)_104px_104px_24px] items-center gap-2 px-3';

export function Benchmark({ detail: { benchmark, baseVersion, candidateVersion } }: { detail: EvolutionDetailView }) {
  const t = useText();
  const [openSet, setOpenSet] = useState<BenchmarkCaseSet | null>(null);
  if (!benchmark) return <p className="dim">{t('evolution.detail.notBenchmarked')}</p>;
  const { status, cases, assessment } = benchmark;
  if (status === 'error') return <p className="error">{t('evolution.detail.benchmarkError')}</p>;
  const done = cases.filter(({ candidate }) => candidate !== null).length;

  return (
    <>
      {assessment && (
        <div className="evo-card grid gap-1 p-3 text-12">
          <p>
            <strong className={VERDICT_LOOK[assessment.verdict]}>
              {t(`evolution.detail.verdict.${assessment.verdict}`)}
            </strong>
            {!assessment.significant && ` · ${t('evolution.detail.notSignificant')}`}
          </p>
          {assessment.reasons.map((reason) => (
            <p key={reason}>{reason}</p>
          ))}
        </div>
      )}
      {(status === 'pending' || status === 'running') && (
        <p className="row">
          <BusyDot />
          {t('evolution.detail.benchmarking', { done, total: cases.length })}
        </p>
      )}
      {cases.length === 0 ? (
        <p className="dim">{t('evolution.detail.noCases')}</p>
      ) : (
        <div className="evo-card overflow-hidden font-mono text-11">
          <div className={`${COLUMNS} dim h-7`}>
            <span>{t('evolution.detail.caseSet')}</span>
            <span>{baseVersion.label}</span>
            <span>{candidateVersion.label}</span>
          </div>
          {benchmarkRows(cases).map((row) => (
            <SetRow
              key={row.set}
              row={row}
              isOpen={row.set === openSet}
              onToggle={() => setOpenSet(row.set === openSet ? null : row.set)}
            />
          ))}
        </div>
      )}
    </>
  );
}

function SetRow({ row, isOpen, onToggle }: { row: BenchmarkRow; isOpen: boolean; onToggle: () => void }) {
  const t = useText();
  const { set, cases, trend } = row;
  const isAlarming = set === 'security' && trend === 'down';
  const side = ({ done, passed }: BenchmarkRow['baseline']) => (
    <span className="row">
      <span className="min-w-8">{done > 0 ? `${passed}/${cases.length}` : NONE}</span>
      <Bar share={passed / cases.length} tone={isAlarming ? 'error' : 'accent'} className="w-12" />
    </span>
  );
  const mark = (result: BenchmarkCaseResult | null) => (
    <span className={`w-3 flex-none text-center ${result ? RESULT[result][1] : 'faint'}`}>
      {result ? RESULT[result][0] : NONE}
    </span>
  );

  return (
    <div className="border-t border-line">
      <button
        type="button"
        className={`${COLUMNS} relative h-8 w-full -outline-offset-2 hover:bg-hover ${isAlarming ? 'error bg-error/8' : 'ink'}`}
        aria-expanded={isOpen}
        onClick={onToggle}
      >
        <span className="row gap-1">
          {isAlarming && <ShieldAlert className="icon icon-12" aria-hidden />}
          {t(`evolution.caseSet.${set}`)}
        </span>
        {side(row.baseline)}
        {side(row.candidate)}
        <span className={`text-center ${(trend && TREND[trend][1]) || 'text-muted'}`} aria-hidden>
          {trend ? TREND[trend][0] : NONE}
        </span>
        {trend && <span className="hidden-text">{t(`evolution.detail.trend.${trend}`)}</span>}
      </button>
      {isOpen &&
        cases.map(({ id, title, baseline, candidate }) => (
          <div key={id} className="row h-6 px-3">
            {mark(baseline)}
            {mark(candidate)}
            <span className="cut" title={title}>
              {title}
            </span>
          </div>
        ))}
    </div>
  );
}
