/** Answers for taught skills and web accounts. No request carries a password: people type it into the site itself. */
import type { conversationChannels } from '@halvek/shared/ipc/channels/bots';
import type { ChannelsOf, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../../runtime/window.ts';
import type { IpcContext } from './registry.ts';
import { refusing, type TeachServicePort, type WebSessionServicePort } from './services.ts';

type Names = Exclude<
  ChannelsOf<'bots' | 'web'>,
  keyof typeof conversationChannels | `bots:${'schedule' | 'harness' | 'journey'}${string}`
>;

export const botHandlers = ({ options }: IpcContext) => {
  const web =
    options.webSessions ??
    refusing<WebSessionServicePort>('web/unavailable', 'Web accounts are not available in this build.');
  const noTeaching = refusing<TeachServicePort>('bots/unavailable', 'Teaching is not available in this build.');
  const teach = () => options.teach?.() ?? noTeaching;

  return {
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
