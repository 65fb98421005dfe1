/** Answers for taught skills. */
import type { conversationChannels } from '@halvek/shared/ipc/channels/bots';
import type { ChannelsOf, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../../runtime/window.ts';
import type { IpcContext } from './registry.ts';
import { refusing, type TeachServicePort } from './services.ts';

type Names = Exclude<
  ChannelsOf<'bots'>,
  keyof typeof conversationChannels | `bots:${'schedule' | 'harness' | 'journey'}${string}`
>;

export const botHandlers = ({ options }: IpcContext) => {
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
  } satisfies Handlers<Names, Window>;
};
