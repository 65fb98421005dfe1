import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../runtime/window.ts';
import type { Lazy } from '../common/lazy.ts';
import type { TeachService } from './service.ts';

type Names = Extract<ChannelName, `bots:${'teach' | 'taught'}${string}`>;

export const teachHandlers = (service: Lazy<TeachService>) => {
  const recordings = async () => (await service()).recordings;
  const skills = async () => (await service()).skills;
  return {
    'bots:teachStart': async (input) => (await recordings()).start(input),
    'bots:teachStop': async ({ recordingId }) => (await recordings()).stop(recordingId),
    'bots:teachCancel': async ({ recordingId }) => ({ canceled: await (await recordings()).cancel(recordingId) }),
    'bots:teachDiscard': async ({ recordingId }) => ({ discarded: await (await recordings()).discard(recordingId) }),
    // The bots' gallery asks this, too: it loads nothing.
    'bots:teachRecording': async ({ recordingId }) => (await service.ifAsked())?.recordings.find(recordingId) ?? null,
    'bots:teachSave': async ({ recordingId, draft, botIds }) => (await service()).save(recordingId, draft, botIds),
    'bots:taughtSkills': async () => (await skills()).list(),
    'bots:taughtSkill': async ({ skillId }) => (await skills()).get(skillId),
    'bots:taughtSkillUpdate': async ({ skillId, patch }) => (await skills()).update(skillId, patch),
    'bots:taughtSkillSetBots': async ({ skillId, botIds }) => (await skills()).setBots(skillId, botIds),
    'bots:taughtSkillDelete': async ({ skillId }) => ({ deleted: await (await skills()).delete(skillId) }),
  } satisfies Handlers<Names, Window>;
};
