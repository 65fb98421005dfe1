import type { EvolutionCandidate } from '@halvek/shared/domain/evolution/candidate';
import { ArrowUp, Check, Hourglass, X } from 'lucide-react';
import { Button } from '../../kit/index.ts';
import { useBlockedReason, useDecision } from '../data/actions.ts';
import { openDialog } from '../data/store.ts';
import { useText } from '../texts.ts';
import { Alert, ButtonIcon, NeedsApproval } from '../widgets/Messages.tsx';

interface CandidateActionsProps {
  /** An open one. */
  candidate: EvolutionCandidate;
  label: string;
  /** Becomes the reason of an approval. */
  note?: string;
}

export function CandidateActions({ candidate, label, note = '' }: CandidateActionsProps) {
  const t = useText();
  const blocked = useBlockedReason();
  const { busy, error, decide } = useDecision();
  const { id: candidateId, status, requiredApprovals } = candidate;
  const action = status === 'APPROVED' ? 'promote' : 'approve';
  const reason = note.trim();
  const goOn = () =>
    action === 'promote'
      ? decide(action, () => evu.evolution.promote({ candidateId }), t('evolution.live.promoted', { label }))
      : decide(
          action,
          () => evu.evolution.approve({ candidateId, ...(reason && { reason }) }),
          t('evolution.live.approved', { label }),
        );

  return (
    <div className="grid gap-2">
      <NeedsApproval categories={requiredApprovals} Icon={Hourglass} />
      <div className="row wrap">
        <Button variant="primary" disabled={busy !== null} disabledReason={blocked(action)} onClick={goOn}>
          <ButtonIcon Icon={action === 'promote' ? ArrowUp : Check} busy={busy !== null} />
          {t(`evolution.action.${action}`)}
        </Button>
        <Button
          variant="danger"
          disabled={busy !== null}
          disabledReason={blocked('reject')}
          onClick={() => openDialog({ kind: 'reject', candidateId, label })}
        >
          <ButtonIcon Icon={X} />
          {t('evolution.action.reject')}
        </Button>
      </div>
      <Alert text={error} />
    </div>
  );
}
