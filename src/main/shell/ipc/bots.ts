/** Answers for bots, taught skills and web accounts. No request carries a password: people type it into the site itself. */
import type { ChannelsOf, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../../runtime/window.ts';
import type { IpcContext } from './registry.ts';
import { refusing, type BotServicePort, type TeachServicePort, type WebSessionServicePort } from './services.ts';

type Names = Exclude<ChannelsOf<'bots' | 'web'>, `bots:image${string}`>;

export const botHandlers = ({ options }: IpcContext) => {
  const bots = options.bots ?? refusing<BotServicePort>('bots/unavailable', 'Bots are not available in this build.');
  const web =
    options.webSessions ??
    refusing<WebSessionServicePort>('web/unavailable', 'Web accounts are not available in this build.');
  const noTeaching = refusing<TeachServicePort>('bots/unavailable', 'Teaching is not available in this build.');
  const teach = () => options.teach?.() ?? noTeaching;

  return {
    'bots:list': () => bots.listBots(),
    'bots:create': async (input) => ({ bot: await bots.createBot(input) }),
    'bots:update': async ({ botId, patch }) => ({ bot: await bots.updateBot(botId, patch) }),
    'bots:delete': ({ botId }) => bots.deleteBot(botId),
    'bots:conversations': async ({ botId }) => ({ conversations: await bots.listConversations(botId) }),
    'bots:conversationCreate': async ({ botId, title }) => ({
      conversation: await bots.createConversation(botId, title),
    }),
    'bots:conversationDelete': ({ conversationId }) => bots.deleteConversation(conversationId),
    'bots:conversationClear': ({ conversationId }) => bots.clearConversation(conversationId),
    'bots:messages': (input) => bots.listMessages(input),
    'bots:attachmentUpload': (input) => bots.uploadAttachment(input),
    'bots:attachmentDiscard': (input) => bots.discardAttachment(input),
    'bots:send': (input) => bots.send(input),
    'bots:cancel': ({ runId }) => bots.cancel(runId),
    'bots:activeRuns': async () => ({ runs: await bots.activeRuns() }),
    'bots:approve': async ({ delegationId, decision }) => ({
      delegation: await bots.decideApproval(delegationId, decision),
    }),
    'bots:delegationRetry': ({ delegationId }) => bots.retryDelegation(delegationId),
    'bots:delegationSkip': ({ delegationId }) => bots.skipDelegation(delegationId),
    'bots:delegationCancel': ({ delegationId }) => bots.cancelDelegation(delegationId),
    'bots:grantSet': async ({ fromBotId, toBotId, mode }) => ({ grant: await bots.setGrant(fromBotId, toBotId, mode) }),
    'bots:grantRevoke': async ({ fromBotId, toBotId }) => ({ revoked: await bots.revokeGrant(fromBotId, toBotId) }),

    'bots:schedules': async ({ botId }) => ({ schedules: await bots.listSchedules(botId) }),
    'bots:scheduleCreate': async (input) => ({ schedule: await bots.createSchedule(input) }),
    'bots:scheduleUpdate': async ({ scheduleId, patch }) => ({
      schedule: await bots.updateSchedule(scheduleId, patch),
    }),
    'bots:scheduleDelete': ({ scheduleId }) => bots.deleteSchedule(scheduleId),
    'bots:scheduleRunNow': ({ scheduleId }) => bots.runScheduleNow(scheduleId),
    'bots:harness': ({ scheduleId }) => bots.getHarness(scheduleId),
    'bots:harnessFactCreate': (input) => bots.createHarnessFact(input),
    'bots:harnessFactUpdate': ({ scheduleId, factId, patch }) => bots.updateHarnessFact(scheduleId, factId, patch),
    'bots:harnessFactDelete': ({ scheduleId, factId }) => bots.deleteHarnessFact(scheduleId, factId),
    'bots:harnessClear': ({ scheduleId }) => bots.clearHarness(scheduleId),
    'bots:harnessSetEnabled': ({ scheduleId, enabled }) => bots.setHarnessEnabled(scheduleId, enabled),
    'bots:journey': ({ scheduleId }) => bots.getJourney(scheduleId),
    'bots:journeySetEnabled': ({ scheduleId, enabled }) => bots.setJourneyEnabled(scheduleId, enabled),
    'bots:journeyPlaybookSet': ({ scheduleId, playbook }) => bots.setJourneyPlaybook(scheduleId, playbook),
    'bots:journeyEntities': (input) => bots.listJourneyEntities(input),
    'bots:journeyEntity': ({ scheduleId, entityId }) => bots.getJourneyEntity(scheduleId, entityId),
    'bots:journeyEntityUpdate': ({ scheduleId, entityId, patch }) =>
      bots.updateJourneyEntity(scheduleId, entityId, patch),
    'bots:journeyEntityDelete': ({ scheduleId, entityId }) => bots.deleteJourneyEntity(scheduleId, entityId),
    'bots:journeyClear': ({ scheduleId, keepOptOuts }) => bots.clearJourney(scheduleId, keepOptOuts),

    'bots:teachStart': (input) => teach().start(input),
    'bots:teachStop': ({ recordingId }) => teach().stop(recordingId),
    'bots:teachCancel': ({ recordingId }) => teach().cancel(recordingId),
    'bots:teachRecording': ({ recordingId }) => teach().recording(recordingId),
    'bots:teachSave': ({ recordingId, draft, botIds }) => teach().save(recordingId, draft, botIds),
    'bots:teachDiscard': ({ recordingId }) => teach().discard(recordingId),
    'bots:taughtSkills': () => teach().list(),
    'bots:taughtSkill': ({ skillId }) => teach().get(skillId),
    'bots:taughtSkillUpdate': ({ skillId, patch }) => teach().update(skillId, patch),
    'bots:taughtSkillSetBots': ({ skillId, botIds }) => teach().setBots(skillId, botIds),
    'bots:taughtSkillDelete': ({ skillId }) => teach().delete(skillId),

    'web:accounts': () => web.listAccounts(),
    'web:accountCreate': async (input) => ({ account: await web.createAccount(input) }),
    'web:accountUpdate': async ({ accountId, patch }) => ({ account: await web.updateAccount(accountId, patch) }),
    'web:accountDelete': ({ accountId }) => web.deleteAccount(accountId),
    'web:accountOpen': (input) => web.openLogin(input),
    'web:accountCheck': ({ accountId }) => web.check(accountId),
    'web:loginRequests': async (input) => ({ requests: await web.listLoginRequests(input) }),
    'web:loginConfirm': ({ requestId }) => web.confirmLogin(requestId, 'user'),
    'web:loginCancel': async ({ requestId }) => ({ request: await web.cancelLogin(requestId, 'user') }),
    'web:approve': async ({ botId, accountId, decision }) => ({
      grant: await web.decideApproval(botId, accountId, decision),
    }),
    'web:grantSet': async ({ botId, accountId, mode }) => ({ grant: await web.setGrant(botId, accountId, mode) }),
    'web:grantRevoke': async ({ botId, accountId }) => ({ revoked: await web.revokeGrant(botId, accountId) }),
  } satisfies Handlers<Names, Window>;
};
