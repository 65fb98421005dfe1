/** The two decisions that need a reason: the agent's next panes are told it. */
import { type LucideIcon, Undo2, X } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { Button, describedBy, Dialog, Field } from '../../kit/index.ts';
import { useForm } from '../../store/drafts.ts';
import { DiffSummary } from '../compare/Diff.tsx';
import { useDecision } from '../data/actions.ts';
import { closeDialog, selectVersion } from '../data/store.ts';
import { useAgentQuery, useComparison } from '../data/agentQueries.ts';
import { useText } from '../texts.ts';
import { formatScore } from '../vocabulary/format.ts';
import { labelOf, totalOf } from '../vocabulary/versions.ts';
import { VersionStatusBadge } from '../widgets/Badges.tsx';
import { Alert, ButtonIcon } from '../widgets/Messages.tsx';

export const REASON_MAX = 2000;

interface ReasonDialogProps {
  action: 'reject' | 'rollback';
  versionId: string;
  title: string;
  confirm: string;
  Icon: LucideIcon;
  send: (reason: string) => Promise<unknown>;
  announcement: string;
  children: ReactNode;
}

function ReasonDialog({ action, versionId, title, confirm, Icon, send, announcement, children }: ReasonDialogProps) {
  const t = useText();
  const id = useId();
  const { form, change, ...kept } = useForm(`version ${versionId} ${action}`, { reason: '' });
  const { busy: running, error, decide } = useDecision();
  const busy = running !== null;
  const reason = form.reason.trim();
  const isTooLong = reason.length > REASON_MAX;
  const hint = t('evolution.reason.learns');
  const submit = async () => {
    if (!(await decide(action, () => send(reason), announcement))) return;
    kept.forget();
    closeDialog();
  };

  const footer = (
    <Button
      variant="danger"
      disabled={busy}
      disabledReason={reason && !isTooLong ? undefined : t('evolution.reason.required')}
      onClick={submit}
    >
      <ButtonIcon Icon={Icon} busy={busy} />
      {confirm}
    </Button>
  );
  const counter = (
    <span className={`count whitespace-nowrap ${isTooLong ? 'error' : ''}`}>
      {reason.length} / {REASON_MAX}
    </span>
  );
  return (
    <Dialog title={title} width={480} busy={busy} form={kept} onClose={closeDialog} footer={footer}>
      {children}
      <Field id={id} label={t(`evolution.${action}.why`)} hint={hint} aside={counter}>
        <textarea
          id={id}
          className="input"
          rows={3}
          autoFocus
          aria-invalid={isTooLong}
          aria-describedby={describedBy(id, hint)}
          value={form.reason}
          onChange={({ target }) => change({ reason: target.value })}
        />
      </Field>
      <Alert text={error} />
    </Dialog>
  );
}

export function RejectDialog({ candidateId, label }: { candidateId: string; label: string }) {
  const t = useText();
  return (
    <ReasonDialog
      action="reject"
      versionId={candidateId}
      title={t('evolution.reject.title', { label })}
      confirm={t('evolution.reject.confirm')}
      Icon={X}
      send={(reason) => evu.evolution.reject({ candidateId, reason })}
      announcement={t('evolution.live.rejected', { label })}
    >
      <p className="text-13">{t('evolution.reject.body', { label })}</p>
    </ReasonDialog>
  );
}

export function RollbackDialog({ agentId, toVersionId }: { agentId: string; toVersionId: string }) {
  const t = useText();
  const { data: view } = useAgentQuery(`agent:${agentId}`, () => evu.evolution.agent({ agentId }));
  const { diff = [] } = useComparison(view?.lineage.activeVersionId, toVersionId).data ?? {};
  if (!view) return null;
  const { name, activeVersion } = view.summary;
  const label = labelOf(view, toVersionId);
  const fitness = (versionId: string) =>
    t('evolution.rollback.fitness', { value: formatScore(totalOf(view, versionId)) });

  return (
    <ReasonDialog
      action="rollback"
      versionId={toVersionId}
      title={t('evolution.rollback.title', { name, label })}
      confirm={t('evolution.rollback.confirm', { label })}
      Icon={Undo2}
      send={(reason) => evu.evolution.rollback({ agentId, toVersionId, reason }).then(() => selectVersion(null))}
      announcement={t('evolution.live.rolledBack', { name, label })}
    >
      <p className="row wrap text-12">
        <strong className="num">{activeVersion.label}</strong>
        <VersionStatusBadge status={activeVersion.status} active />
        {fitness(activeVersion.id)} → <strong className="num">{label}</strong>
        {fitness(toVersionId)}
      </p>
      {diff.length > 0 && (
        <div className="grid grid-cols-1 gap-1.5 text-12">
          <strong>{t('evolution.rollback.reverts', { count: diff.length })}</strong>
          <DiffSummary diff={diff} />
        </div>
      )}
      <p className="text-13">{t('evolution.rollback.consequence', { to: label, from: activeVersion.label })}</p>
    </ReasonDialog>
  );
}
