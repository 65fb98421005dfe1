import type { EvidenceRef } from '@halvek/shared/domain/evolution/candidate';
import type { ApprovalCategory } from '@halvek/shared/domain/evolution/genome';
import type { LucideIcon } from 'lucide-react';
import { LoadFailure, Problem } from '../../kit/index.ts';
import { useText } from '../texts.ts';

/** Shows nothing without a text. */
export function Alert({ text }: { text: string | null }) {
  return <Problem className="evo-prose">{text}</Problem>;
}

export function LoadError({ retry }: { retry?: () => void }) {
  const t = useText();
  const text = t('evolution.error.load');
  if (!retry) return <Alert text={text} />;
  return (
    <div className="min-h-0 flex-1">
      <LoadFailure title={text} onRetry={retry} />
    </div>
  );
}

export function NeedsApproval({ categories, Icon }: { categories: readonly ApprovalCategory[]; Icon: LucideIcon }) {
  const t = useText();
  if (categories.length === 0) return null;
  const words = categories.map((category) => t(`evolution.approval.${category}`));
  return (
    <p className="row warn text-11">
      <Icon className="icon icon-12" aria-hidden />
      {t('evolution.version.needsApproval', { categories: words.join(', ') })}
    </p>
  );
}

export function References({ references }: { references: readonly EvidenceRef[] }) {
  const t = useText();
  if (references.length === 0) return null;
  return (
    <ul className="mono dim evo-prose text-11">
      {references.map(({ kind, id, note }, index) => (
        <li key={index}>{`${t(`evolution.evidenceKind.${kind}`)} · ${id}${note ? ` — ${note}` : ''}`}</li>
      ))}
    </ul>
  );
}

/** In a button: its sign, or a spinner while it works. */
export function ButtonIcon({ Icon, busy = false }: { Icon: LucideIcon; busy?: boolean }) {
  return busy ? <i className="spinner" aria-hidden /> : <Icon className="icon icon-12" aria-hidden />;
}
