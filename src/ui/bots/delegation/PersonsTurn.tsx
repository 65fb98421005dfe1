import { toggled } from '@halvek/shared/values';
import { useState } from 'react';
import { useApp } from '../../store/app.ts';
import { ConnectedLoginCard } from '../../webSessions/LoginCard.tsx';
import { useWaits } from '../store/waits.ts';
import { DelegationHop } from './DelegationHop.tsx';

/** The cards of a run on which it waits for the person, for places that don't show its thread. */
export function PersonsTurn({ runId }: { runId: string }) {
  const botDelegations = useApp((state) => state.botDelegations);
  const [closed, setClosed] = useState<readonly string[]>([]);
  const toggle = (id: string) => setClosed(toggled(closed, id));
  const waits = useWaits().filter((one) => one.runId === runId);
  return waits.map(({ kind, id }) =>
    kind === 'login' ? (
      <ConnectedLoginCard key={id} requestId={id} />
    ) : (
      <DelegationHop
        key={id}
        hop={botDelegations.find((row) => row.id === id)!}
        nested={false}
        expanded={!closed.includes(id)}
        onToggle={toggle}
      />
    ),
  );
}
