import type { AgentEvolutionSummary } from '@halvek/shared/domain/evolution/views';
import { openSettings } from '../data/store.ts';
import { useText } from '../texts.ts';
import { RunsProgress } from '../widgets/FitnessBar.tsx';

/** The version that there is, and two still to come. */
function ClimbHero() {
  return (
    <svg width={160} height={60} className="mb-2" aria-hidden>
      <path
        d="M20 48C50 48 50 32 80 32C110 32 110 14 140 14"
        className="fill-none stroke-line-strong"
        strokeWidth={1.5}
      />
      <circle cx={20} cy={48} r={7} className="fill-accent" />
      <g className="fill-base stroke-faint" strokeDasharray="3 2">
        <circle cx={80} cy={32} r={7} />
        <circle cx={140} cy={14} r={7} />
      </g>
    </svg>
  );
}

export function NothingObserved() {
  const t = useText();
  return (
    <div className="empty flex-1">
      <ClimbHero />
      <b>{t('evolution.empty.none.title')}</b>
      <p>{t('evolution.empty.none.body')}</p>
    </div>
  );
}

interface NotEvolvedYetProps {
  agent: AgentEvolutionSummary;
  minExecutions: number | undefined;
  /** The settings let the engine propose nothing. */
  isObserving: boolean;
  /** Nothing has been found yet that could be better. */
  isWaiting: boolean;
}

export function NotEvolvedYet({
  agent: { state, executionCount: count },
  minExecutions: min,
  isObserving,
  isWaiting,
}: NotEvolvedYetProps) {
  const t = useText();
  return (
    <div className="empty">
      <ClimbHero />
      <b>{t('evolution.empty.agent.title')}</b>
      <p className="mb-3">{t('evolution.empty.agent.body')}</p>
      {state !== 'insufficient_evidence'
        ? isWaiting && <p>{t('evolution.empty.agent.waiting', { count })}</p>
        : min !== undefined && (
            <RunsProgress text={t('evolution.empty.agent.progress', { count, min })} count={count} min={min} />
          )}
      {isObserving && (
        <p className="mt-3">
          {t('evolution.empty.agent.observe')}{' '}
          <button type="button" className="evo-link" onClick={openSettings}>
            {t('evolution.empty.agent.changeAutonomy')}
          </button>
        </p>
      )}
    </div>
  );
}
