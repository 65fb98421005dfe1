import type { TeachStep } from '@halvek/shared/domain/teach/step';
import {
  ArrowUpDown,
  CornerDownLeft,
  Globe,
  Keyboard,
  ListFilter,
  MousePointerClick,
  TextCursorInput,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { Badge } from '../../kit/index.ts';
import { useText } from '../texts.ts';
import { deedOf, isFramed, isSecret, shortPath, stepHints, targetLabel } from './steps.ts';

const ICON = {
  navigate: Globe,
  click: MousePointerClick,
  type: TextCursorInput,
  press: Keyboard,
  select: ListFilter,
  scroll: ArrowUpDown,
  submit: CornerDownLeft,
};
const HINT_TONE: Record<string, string> = { destructive: 'var(--color-error)', confirm: 'var(--color-accent)' };

interface StepRowProps {
  step: TeachStep;
  n: number;
  removed?: boolean;
  /** At the end of its line. */
  action?: ReactNode;
  /** Indented below it. */
  children?: ReactNode;
}

export function StepRow({ step, n, removed = false, action, children }: StepRowProps) {
  const t = useText();
  const Icon = ICON[step.kind];
  return (
    <li className="grid grid-cols-[24px_14px_minmax(0,1fr)_auto] items-center gap-2 border-t border-line py-2">
      <span className="count">{n}</span>
      <Icon className="icon dim" />
      <p className={`row wrap min-h-6 gap-x-1.5 gap-y-1 wrap-anywhere ${removed ? 'line-through opacity-50' : ''}`}>
        <StepSummary step={step} />
        {stepHints(step).map((hint) => (
          <Badge key={hint} accent={HINT_TONE[hint]} title={t(`bots.teach.hint.${hint}.tip`)}>
            {t(`bots.teach.hint.${hint}.label`, { term: step.destructive ?? '' })}
          </Badge>
        ))}
      </p>
      <span>{action}</span>
      {children && <div className="col-start-3 grid gap-2">{children}</div>}
    </li>
  );
}

function StepSummary({ step }: { step: TeachStep }) {
  const t = useText();
  const { kind, key, deltaY, target, value } = step;
  const label = targetLabel(step);
  return (
    <>
      <b className="ink font-medium">{t(`bots.teach.step.${deedOf(step)}`)}</b>
      {kind === 'press' && key && <kbd>{key}</kbd>}
      {kind === 'scroll' && deltaY !== null && (
        <span className="num">
          {deltaY > 0 ? '↓' : '↑'} {Math.abs(deltaY)}px
        </span>
      )}
      {target && <span className="dim">{t(`bots.teach.step.role.${target.role}`)}</span>}
      {isFramed(step) && <span className="dim">{t('bots.teach.step.frame')}</span>}
      {!target && !isFramed(step) && kind === 'select' && <span className="dim">{t('bots.teach.step.page')}</span>}
      {label && <span className="ink">«{label}»</span>}
      {kind === 'navigate' && (
        <span className="font-mono text-11" title={step.url ?? undefined}>
          {shortPath(step)}
        </span>
      )}
      {isSecret(step) ? (
        <span className="dim">{t('bots.teach.step.redacted')}</span>
      ) : (
        value?.kind === 'param' && (
          <span className="accent font-mono text-11">{t('bots.teach.step.param', { name: value.param })}</span>
        )
      )}
    </>
  );
}
