import { type Mission, raiseMissionBudget } from '@halvek/shared/domain/mission';
import { formatUsd } from '@halvek/shared/domain/pricing';
import { RequestButton } from '../../kit/index.ts';
import { useText } from '../../texts.ts';

const NEAR_LIMIT = 85; // percent

/** How much of the cap is spent. */
export function BudgetBar({ used, cap }: { used: number; cap: number }) {
  const t = useText();
  const share = Math.min(100, (used * 100) / cap);
  return (
    <div className="mt-2 grid gap-1">
      <div
        className="progress"
        style={{ '--value': `${share}%`, '--tone': share > NEAR_LIMIT ? 'var(--color-error)' : undefined }}
      >
        <i />
      </div>
      <span className="num faint">{t('missions.capOf', { amount: formatUsd(cap) })}</span>
    </div>
  );
}

export function BudgetControl({ mission }: { mission: Mission }) {
  const t = useText();
  const { id, maxUsd } = mission;
  const button = { variant: 'outline', size: 'xs' } as const;
  return (
    <div className="row wrap mt-2 justify-between gap-1.5">
      <span className="whitespace-nowrap">
        {t('missions.budget')}{' '}
        {maxUsd === null ? (
          <span className="ink">{t('missions.noCap')}</span>
        ) : (
          <span className="num ink">{formatUsd(maxUsd)}</span>
        )}
      </span>
      <span className="row gap-1.5">
        {[5, 10].map((step) => {
          const next = raiseMissionBudget(mission, step); // above what is spent, so it may be more than the step
          return (
            <RequestButton key={step} {...button} className="num" request={() => evu.mission.setBudget(id, next)}>
              +${step} → ${next}
            </RequestButton>
          );
        })}
        <RequestButton {...button} title={t('missions.noCap')} request={() => evu.mission.setBudget(id, null)}>
          ∞
        </RequestButton>
      </span>
    </div>
  );
}
