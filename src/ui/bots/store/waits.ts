import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import { isWebLoginTerminal, type WebLoginRequest } from '@halvek/shared/domain/web/login';
import { useMemo } from 'react';
import { useApp } from '../../store/app.ts';
import { useBots } from './bots.ts';

interface Sources {
  webLoginRequests: readonly WebLoginRequest[];
  botDelegations: readonly BotDelegation[];
  activeRuns: Readonly<Record<string, string>>;
}

/** What the person has to do, for each run with all bots that wait for it: the one that asks, and those it works for. */
const waitsForPerson = ({ webLoginRequests, botDelegations, activeRuns }: Sources) => [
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
  // The bot that was asked back has ended its turn: only the person's next message brings it on.
  ...botDelegations
    .filter(({ status, conversationId, rootMessageId }) => {
      const isAnswering = conversationId in activeRuns || Object.values(activeRuns).includes(rootMessageId);
      return status === 'input_required' && !isAnswering;
    })
    .map(({ id, rootMessageId, chain }) => {
      return { kind: 'question' as const, id, runId: rootMessageId, botIds: chain };
    }),
];

export const useWaits = () => {
  const webLoginRequests = useApp((state) => state.webLoginRequests);
  const botDelegations = useApp((state) => state.botDelegations);
  const activeRuns = useBots((state) => state.activeRuns);
  return useMemo(
    () => waitsForPerson({ webLoginRequests, botDelegations, activeRuns }),
    [webLoginRequests, botDelegations, activeRuns],
  );
};
