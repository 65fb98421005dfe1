import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import type { conversationChannels } from '@halvek/shared/ipc/channels/bots';
import type { Handlers } from '@halvek/shared/ipc/channels/index';
import type { Lazy } from '../common/lazy.ts';
import type { Bots } from '../state/bots/index.ts';
import { BotError } from '../state/core/errors.ts';
import type { BotService } from './service.ts';

type Names = Exclude<keyof typeof conversationChannels, `bots:image${string}`>;

const hop = ({ id, status }: BotDelegation) => ({ delegationId: id, status });

/** What only reads or adds a record needs no service, so looking at the bots starts nothing. */
export const botHandlers = (records: Bots, service: Lazy<BotService>): Handlers<Names> => ({
  'bots:list': () => ({ bots: records.listBots(), guards: records.botGuards() }),
  'bots:create': (input) => ({ bot: records.createBot(input) }),
  'bots:conversations': ({ botId }) => ({ conversations: records.listBotConversations(botId) }),
  'bots:conversationCreate': ({ botId, title }) => ({ conversation: records.createBotConversation(botId, title) }),
  'bots:messages': (query) => records.listBotMessages(query),
  'bots:grantSet': ({ fromBotId, toBotId, mode }) => {
    if (fromBotId !== toBotId) return { grant: records.setBotEdge(fromBotId, toBotId, mode) };
    throw new BotError(BOT_ERROR_CODES.CYCLE, 'A bot cannot be granted delegation to itself.');
  },
  'bots:grantRevoke': ({ fromBotId, toBotId }) => ({ revoked: records.revokeBotGrant(fromBotId, toBotId) }),
  /** A page asks when it begins to listen. */
  'bots:activeRuns': () => {
    service.ifMade()?.showCurrent();
    return { runs: service.ifMade()?.activeRuns() ?? [] };
  },

  'bots:update': async ({ botId, patch }) => ({ bot: (await service()).updateBot(botId, patch) }),
  'bots:delete': async ({ botId }) => (await service()).deleteBot(botId),
  'bots:conversationDelete': async ({ conversationId: id }) =>
    (await service()).emptyConversation(id, () => records.deleteBotConversation(id)),
  'bots:conversationClear': async ({ conversationId: id }) =>
    (await service()).emptyConversation(id, () => records.clearBotConversation(id)),
  'bots:attachmentUpload': async ({ conversationId, name, data }) => ({
    attachment: await (await service()).uploads.upload(conversationId, name, data),
  }),
  'bots:attachmentDiscard': async ({ conversationId, attachmentId }) => ({
    discarded: await (await service()).uploads.discard(conversationId, attachmentId),
  }),
  'bots:send': async (message) => (await service()).send(message),
  'bots:cancel': async ({ runId }) => (await service()).cancel(runId),
  'bots:approve': async ({ delegationId, decision }) => ({
    delegation: (await service()).router.decide(delegationId, decision),
  }),
  'bots:delegationRetry': async ({ delegationId }) => hop((await service()).router.retryDelegation(delegationId)),
  'bots:delegationSkip': async ({ delegationId }) => hop((await service()).router.skipDelegation(delegationId)),
  'bots:delegationCancel': async ({ delegationId }) => hop((await service()).router.cancelDelegation(delegationId)),
});
