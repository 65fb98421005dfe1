/** What the buttons of a card do. The card itself changes only with the next push. */
import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import type { BotApprovalDecision } from '@halvek/shared/domain/bot/grant';
import { parseBrowserError } from '../../kit/errors.ts';
import { guardedNav, useBots } from '../store/bots.ts';
import { openScheduleChat } from '../store/threads.ts';
import { currentText } from '../texts.ts';

const hopAction = (name: string, request: Promise<unknown>): Promise<unknown> =>
  request.catch((cause: unknown) => {
    console.warn(`[bots] ${name} failed`, parseBrowserError(cause).code);
    throw new Error(currentText()('bots.a11y.hopActionFailed'), { cause });
  });

export const decideHop = ({ id }: BotDelegation, decision: BotApprovalDecision) =>
  hopAction('approve', evu.bots.approve(id, decision));
export const cancelHop = ({ id }: BotDelegation) => hopAction('cancel', evu.bots.cancelDelegation(id));
export const retryHop = ({ id }: BotDelegation) => hopAction('retry', evu.bots.retryDelegation(id));
export const skipHop = ({ id }: BotDelegation) => hopAction('skip', evu.bots.skipDelegation(id));

/** Takes back a "Deny": the next request asks the person anew. */
export const askAgain = (from: string, to: string) => hopAction('allow again', evu.bots.setGrant(from, to, 'ask'));

export const allowForGood = (from: string, to: string) =>
  hopAction('allow for good', evu.bots.setGrant(from, to, 'always'));

/** `runId` may be "latest". A run that is followed beside something else is explained in its own conversation. */
export const openInspector = (runId: string): void => {
  const { follow, view, chatConversationId } = useBots.getState();
  if (follow?.runId !== runId || (view === 'chat' && chatConversationId === follow.conversationId))
    return useBots.setState({ inspectorRunId: runId });
  guardedNav(() => {
    void openScheduleChat(follow.botId, follow.conversationId);
    useBots.setState({ inspectorRunId: runId, follow: null }); // the chat shows the same run
  });
};
