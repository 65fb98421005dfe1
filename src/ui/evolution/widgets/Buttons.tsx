import type { AgentVersion } from '@halvek/shared/domain/evolution/genome';
import { GitCompare, Sparkles, Undo2 } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../kit/index.ts';
import { runAction, useBlockedReason } from '../data/actions.ts';
import { announce, openCompare, openDialog, useEvolution } from '../data/store.ts';
import { useAgentQuery } from '../data/agentQueries.ts';
import { useText } from '../texts.ts';
import { ButtonIcon } from './Messages.tsx';

/** How an analysis goes on once it has been accepted: it takes minutes, and its end is told on the timeline. */
const useAnalysis = (agentId: string, requestEventId: string | null) => {
  const { data, loading } = useAgentQuery(requestEventId && `analysis:${requestEventId}`, () =>
    evu.evolution.timeline({ agentId, limit: 50 }),
  );
  const events = data?.events ?? [];
  const ending = events.find((event) => event.data.requestEventId === requestEventId);
  return {
    isRunning: loading || (!ending && events.some(({ id }) => id === requestEventId)),
    // The banners go on with a candidate.
    outcome: ending && ending.data.result !== 'candidate_created' ? ending.message : null,
  };
};

/** `paused`: the place around it says so already. */
export function RequestAnalysisButton({ agentId, paused }: { agentId: string; paused: boolean }) {
  const t = useText();
  const blocked = useBlockedReason()('requestAnalysis');
  const [isAsking, setAsking] = useState(false);
  const [requestEventId, setRequestEventId] = useState<string | null>(null);
  const { isRunning, outcome } = useAnalysis(agentId, requestEventId);
  const busy = isAsking || isRunning;
  const [note, setNote] = useState<string | null>(null);

  const noteOfRequest = async (): Promise<string | null> => {
    const result = await runAction('requestAnalysis', () => evu.evolution.requestAnalysis({ agentId }));
    if (!result.ok) return useEvolution.getState().engineBlock.requestAnalysis ? null : result.message;
    const { accepted, eventId, code, reason } = result.value;
    if (accepted) {
      setRequestEventId(eventId);
      announce(t('evolution.live.analysisRequested'));
    }
    if (accepted || (code === 'paused' && paused)) return null;
    if (code) return t(`evolution.header.refused.${code}`);
    return reason ? t('evolution.header.declinedWithReason', { reason }) : t('evolution.header.declined');
  };
  const request = async () => {
    setAsking(true);
    setRequestEventId(null);
    setNote(null);
    setNote(await noteOfRequest());
    setAsking(false);
  };

  return (
    <div className="relative grid flex-none justify-items-end gap-1">
      <Button variant="outline" disabled={busy} disabledReason={blocked} onClick={request}>
        <ButtonIcon Icon={Sparkles} busy={busy} />
        {t(busy ? 'evolution.header.analyzing' : 'evolution.action.requestAnalysis')}
      </Button>
      {(blocked ?? note ?? outcome) && (
        <p role="status" className="dim max-w-64 text-right text-10 in-[header]:-ml-34">
          {blocked ?? note ?? outcome}
        </p>
      )}
    </div>
  );
}

export function CompareButton({ from, to, text }: { from: string; to: string; text: string }) {
  return (
    <Button variant="outline" onClick={() => openCompare(from, to)}>
      <ButtonIcon Icon={GitCompare} />
      {text}
    </Button>
  );
}

export function RollbackButton({ to, text }: { to: AgentVersion; text: string }) {
  const open = () => openDialog({ kind: 'rollback', agentId: to.agentId, toVersionId: to.id });
  return (
    <Button variant="danger" disabledReason={useBlockedReason()('rollback')} onClick={open}>
      <ButtonIcon Icon={Undo2} />
      {text}
    </Button>
  );
}
