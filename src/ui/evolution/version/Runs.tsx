import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import type { EvolutionVersionView } from '@halvek/shared/domain/evolution/views';
import { Check, Minus, X } from 'lucide-react';
import { useState } from 'react';
import { useAgentQuery } from '../data/agentQueries.ts';
import { useText } from '../texts.ts';
import { useDates } from '../vocabulary/dates.ts';
import { NONE } from '../vocabulary/format.ts';
import { PanelSection } from './PanelSection.tsx';

const STRIP_LENGTH = 10;
const OUTCOME_LOOK = { success: 'accent', failure: 'error', partial: 'warn', unknown: 'faint', open: 'faint' };

interface RunsProps {
  versionId: string;
  data: EvolutionVersionView | null;
  loading: boolean;
}

/** The evidence on one version. */
export function Runs({ versionId, data, loading }: RunsProps) {
  const t = useText();
  const [isListed, setListed] = useState(false);
  const recent = data?.recentExecutions ?? [];
  const decided = recent.filter(({ outcome }) => outcome !== null && outcome !== 'unknown');
  const countOf = (wanted: string) => recent.filter(({ outcome }) => outcome === wanted).length;
  const totals = data && [
    t('evolution.version.runs', { count: data.metrics.sampleSize }),
    `${countOf('success')} ✓`,
    `${countOf('failure')} ✕`,
    data.metrics.unknownCount > 0 && t('evolution.version.unknownRuns', { count: data.metrics.unknownCount }),
  ];

  return (
    <PanelSection title={t('evolution.version.evidence')} aside={totals?.filter(Boolean).join(' · ')}>
      {recent.length === 0 && !loading ? (
        <p className="dim">{t('evolution.version.noRuns')}</p>
      ) : (
        <div role="group" aria-label={t('evolution.version.lastRuns')} className="row gap-1">
          {decided
            .slice(0, STRIP_LENGTH)
            .reverse()
            .map((run) => (
              <OutcomeGlyph key={run.id} run={run} />
            ))}
          <span className="faint ml-1 text-10">{t('evolution.version.lastRuns')}</span>
        </div>
      )}
      <button
        type="button"
        className="evo-link justify-self-start"
        aria-expanded={isListed}
        onClick={() => setListed(!isListed)}
      >
        {t(isListed ? 'evolution.version.hideRuns' : 'evolution.version.allRuns')} ›
      </button>
      {isListed && <RunList versionId={versionId} />}
    </PanelSection>
  );
}

function OutcomeGlyph({ run: { outcome, missionId, cardId, startedAt } }: { run: AgentExecution }) {
  const name = [missionId ?? NONE, cardId ?? NONE, useDates().dayAndTime(startedAt)].join(' · ');
  const Icon = outcome === 'success' ? Check : outcome === 'failure' ? X : Minus;
  return (
    <span role="img" aria-label={name} title={name} className={OUTCOME_LOOK[outcome ?? 'open']}>
      <Icon className="icon size-2.5 stroke-3" />
    </span>
  );
}

function RunList({ versionId }: { versionId: string }) {
  const t = useText();
  const { dayAndTime } = useDates();
  const { data } = useAgentQuery(`runs:${versionId}`, () => evu.evolution.executions({ versionId, limit: 50 }));
  if (data?.executions.length === 0) return <p className="dim">{t('evolution.version.noRuns')}</p>;
  return (
    <ul className="grid max-h-60 gap-1 overflow-auto text-11">
      {data?.executions.map(({ id, outcome, startedAt, failureCategory }) => (
        <li key={id} className="row wrap gap-y-0">
          <span className={OUTCOME_LOOK[outcome ?? 'open']}>{t(`evolution.outcome.${outcome ?? 'open'}`)}</span>
          <span className="dim">{dayAndTime(startedAt)}</span>
          {failureCategory && t(`evolution.failure.${failureCategory}`)}
        </li>
      ))}
    </ul>
  );
}
