import { type BotDelegation, isBotDelegationTerminal } from '@halvek/shared/domain/bot/delegation';
import { isWebLoginTerminal, type WebLoginRequest } from '@halvek/shared/domain/web/login';
import { useApp } from '../../store/app.ts';
import { useBots } from './bots.ts';

interface Sources {
  webLoginRequests: readonly WebLoginRequest[];
  botDelegations: readonly BotDelegation[];
  activeRuns: Readonly<Record<string, string>>;
}

/** The chats that show a card: first that in which the person began its run, then that of the bot that asks. */
const chatsOf = (botDelegations: readonly BotDelegation[], runId: string, conversationId: string) => {
  const begun = botDelegations.find(({ rootMessageId, depth }) => rootMessageId === runId && depth === 1);
  return [begun?.conversationId ?? conversationId, conversationId];
};

const findWaits = ({ webLoginRequests, botDelegations, activeRuns }: Sources) => [
  ...webLoginRequests
    .filter(({ status }) => !isWebLoginTerminal(status))
    .map(({ id, runId, conversationId, createdAt, botId, delegationId }) => {
      const task = botDelegations.find((row) => row.id === delegationId);
      const waiting = task && !isBotDelegationTerminal(task.status) ? task.chain : []; // it may outlive its task
      const chats = chatsOf(botDelegations, runId, conversationId);
      return { kind: 'login' as const, id, runId, chats, createdAt, botIds: [botId, ...waiting] };
    }),
  ...botDelegations
    .filter(({ status }) => status === 'awaiting_approval')
    .map(({ id, rootMessageId: runId, conversationId, createdAt, chain }) => {
      const chats = chatsOf(botDelegations, runId, conversationId);
      return { kind: 'approval' as const, id, runId, chats, createdAt, botIds: chain.slice(0, -1) };
    }),
  // The bot that was asked back has ended its turn: only the person's next message brings it on.
  ...botDelegations
    .filter(({ status }) => status === 'input_required')
    .filter(
      ({ conversationId, rootMessageId }) =>
        !(conversationId in activeRuns || Object.values(activeRuns).includes(rootMessageId)),
    )
    .map(({ id, rootMessageId: runId, createdAt, chain }) => {
      return { kind: 'question' as const, id, runId, chats: [] as string[], createdAt, botIds: chain }; // a message answers it
    }),
];

type Wait = ReturnType<typeof findWaits>[number];
let known: { sources: Sources; waits: Wait[] } | undefined;

/**
 * What the person has to do, for each run with all bots that wait for it: the one that asks, and those it works for. Each
 * card of a thread asks, and there can be thousands of requests: so all share one look at them.
 */
const waitsForPerson = ({ webLoginRequests, botDelegations, activeRuns }: Sources): Wait[] => {
  const isKnown =
    known?.sources.webLoginRequests === webLoginRequests &&
    known.sources.botDelegations === botDelegations &&
    known.sources.activeRuns === activeRuns;
  if (!known || !isKnown) {
    const sources = { webLoginRequests, botDelegations, activeRuns };
    known = { sources, waits: findWaits(sources) };
  }
  return known.waits;
};

export const useWaits = (): Wait[] => {
  const webLoginRequests = useApp((state) => state.webLoginRequests);
  const botDelegations = useApp((state) => state.botDelegations);
  const activeRuns = useBots((state) => state.activeRuns);
  return waitsForPerson({ webLoginRequests, botDelegations, activeRuns });
};

/** Whether such a thing is to be done. Only another answer draws the component anew. */
export const useIsWaiting = (matches: (wait: Wait) => boolean): boolean => {
  const activeRuns = useBots((state) => state.activeRuns);
  return useApp(({ webLoginRequests, botDelegations }) =>
    waitsForPerson({ webLoginRequests, botDelegations, activeRuns }).some(matches),
  );
};

/** Whether a card in this chat has a button that the person is to press. */
export const useHasCards = (conversationId: string | undefined): boolean =>
  useIsWaiting(({ chats }) => chats.some((id) => id === conversationId));

/** Whether the card's button is filled: of several in a chat that ask the person, only the first. */
export const useIsNextCard = (id: string): boolean => {
  const activeRuns = useBots((state) => state.activeRuns);
  return useApp(({ webLoginRequests, botDelegations }) => {
    const waits = waitsForPerson({ webLoginRequests, botDelegations, activeRuns });
    const card = waits.find((wait) => wait.id === id);
    return !card || !waits.some(({ chats, createdAt }) => chats[0] === card.chats[0] && createdAt < card.createdAt);
  });
};
