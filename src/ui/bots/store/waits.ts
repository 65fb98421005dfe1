import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import { isWebLoginTerminal, type WebLoginRequest } from '@halvek/shared/domain/web/login';
import { useMemo } from 'react';
import { useApp } from '../../store/app.ts';

/** What the person has to do, for each run with all bots that wait for it: the one that asks, and those it works for. */
const waitsForPerson = ({
  webLoginRequests,
  botDelegations,
}: {
  webLoginRequests: readonly WebLoginRequest[];
  botDelegations: readonly BotDelegation[];
}) => [
  ...webLoginRequests
    .filter(({ status }) => !isWebLoginTerminal(status))
    .map(({ id, runId, botId, delegationId }) => {
      const chain = botDelegations.find((row) => row.id === delegationId)?.chain ?? [];
      return { kind: 'login' as const, id, runId, botIds: [botId, ...chain] };
    }),
  ...botDelegations
    .filter(({ status }) => status === 'awaiting_approval')
    .map(({ id, rootMessageId, chain }) => {
      return { kind: 'approval' as const, id, runId: rootMessageId, botIds: chain.slice(0, -1) };
    }),
];

export const useWaits = () => {
  const webLoginRequests = useApp((state) => state.webLoginRequests);
  const botDelegations = useApp((state) => state.botDelegations);
  return useMemo(() => waitsForPerson({ webLoginRequests, botDelegations }), [webLoginRequests, botDelegations]);
};
