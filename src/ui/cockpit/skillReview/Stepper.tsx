import { Check, X } from 'lucide-react';
import { Fragment } from 'react';
import { useText } from '../../texts.ts';
import type { PhaseStep } from './phases.ts';

const NAME_COLOUR = { done: 'text-muted', active: 'text-ink', failed: 'text-error', pending: 'text-faint' };

/** The phases of a review in a row. */
export function Stepper({ steps }: { steps: readonly PhaseStep[] }) {
  const t = useText();
  return (
    <ol className="row wrap gap-y-2">
      {steps.map(({ phase, status }, index) => (
        <Fragment key={phase}>
          {index > 0 && (
            <li
              className={`h-px min-w-3 flex-1 ${steps[index - 1]!.status === 'done' ? 'bg-accent' : 'bg-line-strong'}`}
              aria-hidden
            />
          )}
          <li className="row" aria-current={status === 'active' ? 'step' : undefined}>
            <PhaseDot status={status} number={index + 1} />
            <span className={`label ${NAME_COLOUR[status]}`}>{t(`skillReview.phase.${phase}`)}</span>
          </li>
        </Fragment>
      ))}
    </ol>
  );
}

function PhaseDot({ status, number }: { status: PhaseStep['status']; number: number }) {
  return (
    <span className="phase-dot" data-status={status}>
      {status === 'done' && <Check className="icon icon-12" />}
      {status === 'failed' && <X className="icon icon-12" />}
      {(status === 'active' || status === 'pending') && number}
    </span>
  );
}
