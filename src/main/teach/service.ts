import type { TeachSkillDraftInput } from '@halvek/shared/domain/teach/skill';
import { inTurn } from '../common/inTurn.ts';
import type { SkillStore } from '../skills/store.ts';
import type { AppState } from '../state/index.ts';
import { notFound } from './errors.ts';
import { Recordings, type RecordingsOptions } from './recordings.ts';
import type { TeachExecutor } from './replay/queue.ts';
import type { TeachRunRequest } from './replay/replay.ts';
import { taughtSkills } from './skills.ts';

interface TeachServiceDeps extends RecordingsOptions {
  store: SkillStore;
  executor: Pick<TeachExecutor, 'run'>;
}

export type TeachService = ReturnType<typeof createTeachService>;

/** A person shows a task once in one of their web accounts; bots then repeat it with other values. */
export const createTeachService = (
  state: Pick<AppState, 'bots' | 'web'>,
  { store, executor, ...options }: TeachServiceDeps,
) => {
  const recordings = new Recordings(state, options);
  const skills = taughtSkills(state, store);
  return {
    recordings,
    skills,

    /** A failure keeps the draft for another try. In turn, so that a double click makes one skill. */
    save: (recordingId: string, patch: TeachSkillDraftInput, botIds: readonly string[] = []) =>
      inTurn(`recording ${recordingId}`, async () => {
        const recording = recordings.find(recordingId);
        if (!recording) throw notFound(`recording ${recordingId}`);
        const skillId = await skills.save(recording, patch, botIds);
        await recordings.discard(recordingId);
        return skills.get(skillId);
      }),

    skillsForBot: (botId: string) => skills.forBot(botId),

    runForBot: async (botId: string, skillId: string, request: Omit<TeachRunRequest, 'file'>) => {
      const file = await skills.fileForBot(botId, skillId);
      const result = await executor.run({ ...request, file });
      state.web.noteWebUse(request.ctx, { accountId: file.accountId, inWindow: true, code: result.code });
      return { skill: file, result };
    },
  };
};
