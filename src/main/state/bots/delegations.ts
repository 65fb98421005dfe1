import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { StateContext } from '../core/context.ts';
import type { BotDelegations } from './index.ts';
import { putRow } from './putRow.ts';

export const botDelegations = ({ store }: StateContext): BotDelegations => {
  const { snapshot } = store;
  return {
    getBotDelegation: (delegationId) => snapshot.botDelegations.find(({ id }) => id === delegationId) ?? null,

    listBotDelegations: ({ conversationId, rootMessageId } = {}) =>
      snapshot.botDelegations.filter(
        (row) =>
          (conversationId === undefined || row.conversationId === conversationId) &&
          (rootMessageId === undefined || row.rootMessageId === rootMessageId),
      ),

    upsertBotDelegation(delegation, { quiet = false } = {}) {
      putRow(snapshot.botDelegations, delegation);
      store.changed({ show: quiet ? [] : ['botDelegations'], save: { botDelegations: [delegation.id] } });
      return delegation;
    },
  };
};

/**
 * Removes what was asked in these conversations. What others asked of their bots stays, as a record, without its link.
 * Gives back whether anything changed.
 */
export const dropDelegations = (snapshot: AppSnapshot, conversationIds: ReadonlySet<string>): boolean => {
  const kept = snapshot.botDelegations.filter(({ conversationId }) => !conversationIds.has(conversationId));
  let changed = kept.length < snapshot.botDelegations.length;
  for (const row of kept) {
    if (row.calleeConversationId === null || !conversationIds.has(row.calleeConversationId)) continue;
    row.calleeConversationId = null;
    changed = true;
  }
  snapshot.botDelegations = kept;
  return changed;
};
