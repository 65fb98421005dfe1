import { BOT_SKILLS_MAX } from '@halvek/shared/domain/bot/bot';
import type { TeachRecording } from '@halvek/shared/domain/teach/recording';
import {
  type TaughtSkill,
  TaughtSkillFile,
  TaughtSkillSummary,
  TeachSkillDraft,
  type TeachSkillDraftInput,
} from '@halvek/shared/domain/teach/skill';
import { inTurn } from '../common/inTurn.ts';
import type { SkillStore } from '../skills/store.ts';
import type { AppState } from '../state/index.ts';
import { renderSkillMarkdown } from './draft/markdown.ts';
import { applyDraftPatch } from './draft/patch.ts';
import { fixedPresses } from './draft/phrases.ts';
import { invalid, notFound } from './errors.ts';
import { say } from './texts.ts';

/** The skills that were taught here. A bot may run those that its `tools.skills` lists. */
export const taughtSkills = (state: Pick<AppState, 'bots'>, store: SkillStore) => {
  const botsWith = (skillId: string) => state.bots.listBots().filter(({ tools }) => tools.skills.includes(skillId));
  const summaryOf = (id: string, file: TaughtSkillFile) =>
    TaughtSkillSummary.parse({
      ...file,
      id,
      stepCount: file.steps.length,
      presses: fixedPresses(file.steps),
      botIds: botsWith(id).map((bot) => bot.id),
    });
  const summariesOf = async (ids: readonly string[]) => {
    const files = await Promise.all(ids.map((id) => store.readTaught(id)));
    return files.flatMap((file, at) => (file ? summaryOf(ids[at]!, file) : []));
  };
  const read = async (skillId: string) => {
    const file = await store.readTaught(skillId);
    if (!file) throw notFound(`taught skill ${skillId}`);
    return file;
  };
  const get = async (skillId: string): Promise<TaughtSkill> => {
    const file = await read(skillId);
    const { taughtAs, steps, successCheck } = file;
    const markdown = (await store.view(skillId)) ?? renderSkillMarkdown(skillId, file);
    return { ...summaryOf(skillId, file), taughtAs, steps, successCheck, markdown };
  };
  const push = (skillId: string) => state.bots.pushBotEvent({ type: 'taught.updated', skillId });

  const checkBots = (botIds: readonly string[], skillId = '') => {
    for (const botId of botIds) {
      const bot = state.bots.getBot(botId);
      if (!bot) throw notFound(`bot ${botId}`);
      if (bot.tools.skills.length >= BOT_SKILLS_MAX && !bot.tools.skills.includes(skillId)) {
        throw invalid(say('botFull', { name: bot.name, max: BOT_SKILLS_MAX }));
      }
    }
  };
  const applyBots = (botIds: readonly string[], skillId: string) => {
    for (const { id, tools } of state.bots.listBots()) {
      const isWanted = botIds.includes(id);
      if (isWanted === tools.skills.includes(skillId)) continue;
      const skills = isWanted ? [...tools.skills, skillId] : tools.skills.filter((other) => other !== skillId);
      state.bots.updateBot(id, { tools: { ...tools, skills } });
    }
    push(skillId);
  };
  /** Each change reads the file first: two at once would lose one. */
  const change = <T>(skillId: string, work: () => Promise<T>) => inTurn(`taught skill ${skillId}`, work);

  return {
    get,
    list: async () => summariesOf((await store.list()).filter(({ taught }) => taught).map(({ id }) => id)),

    /** Asked at every turn of a bot with skills, so it reads only theirs. */
    async forBot(botId: string): Promise<TaughtSkillSummary[]> {
      const skills = await summariesOf([...new Set(state.bots.getBot(botId)?.tools.skills)]);
      return skills.sort((a, b) => a.id.localeCompare(b.id));
    },

    async fileForBot(botId: string, skillId: string): Promise<TaughtSkillFile> {
      const file = state.bots.getBot(botId)?.tools.skills.includes(skillId) && (await store.readTaught(skillId));
      if (!file) throw notFound(`skill ${skillId} for this bot`);
      return file;
    },

    /** Gives the new skill's id. */
    async save(recording: TeachRecording, patch: TeachSkillDraftInput, botIds: readonly string[]): Promise<string> {
      const { draft, description: taughtAs, accountId, site, startedAt: recordedAt } = recording;
      if (!draft) throw invalid(say('noDraft'));
      const reviewed = applyDraftPatch(draft, patch);
      if (reviewed.steps.length === 0) throw invalid(say('noSteps'));
      checkBots(botIds);
      const origin = { taughtAs, accountId, site, recordedAt };
      const file = TaughtSkillFile.parse({ version: 1, ...reviewed, ...origin, updatedAt: Date.now() });
      const { id } = await store.saveTaught(file, (skillId) => renderSkillMarkdown(skillId, file));
      applyBots(botIds, id);
      return id;
    },

    update: (skillId: string, patch: TeachSkillDraftInput) =>
      change(skillId, async () => {
        const old = await read(skillId);
        const file = { ...old, ...applyDraftPatch(TeachSkillDraft.parse(old), patch), updatedAt: Date.now() };
        if (file.steps.length === 0) throw invalid(say('noStepsLeft'));
        const isWritten = await store.writeTaught(skillId, file, (id) => renderSkillMarkdown(id, file));
        if (!isWritten) throw notFound(`taught skill ${skillId}`);
        push(skillId);
        return get(skillId);
      }),

    setBots: (skillId: string, botIds: readonly string[]) =>
      change(skillId, async () => {
        await read(skillId);
        checkBots(botIds, skillId);
        applyBots(botIds, skillId);
        return get(skillId);
      }),

    delete: (skillId: string) =>
      change(skillId, async () => {
        const deleted = (await store.readTaught(skillId)) !== null && (await store.remove(skillId));
        if (deleted) applyBots([], skillId);
        return deleted;
      }),
  };
};
