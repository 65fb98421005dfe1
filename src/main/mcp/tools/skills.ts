/** The maestro as broker of skills: it reads them, and gives an executor the one that its task needs. */
import type { InstalledSkill } from '@halvek/shared/domain/installedSkill';
import { z } from 'zod';
import type { ToolKit } from '../kit/index.ts';
import { defineTool, fail } from '../tool.ts';

/** What agents and companions are told of a skill. */
export const summaryOf = ({ id: skillId, name, description, tags, hasScripts, warnings }: InstalledSkill) => ({
  skillId,
  name,
  description,
  tags,
  hasScripts,
  warnings,
});

export const skillTools = ({ state, services, ...kit }: ToolKit) => [
  defineTool({
    name: 'skill_list',
    title: 'List installed skills',
    description:
      'Lists the available skills with name, description and tags: metadata only, and cheap. Look at it at the start to know what exists. A skill is a reusable procedure in the SKILL.md format. You are the broker: decide whether the mission needs one, understand it with skill_view, and attach it to the right executor with skill_attach.',
    input: z.object({}),
    halvek: true,
    async handler() {
      const installed = (await services.skills?.list()) ?? [];
      return { ok: true, skills: installed.toSorted((a, b) => a.name.localeCompare(b.name)).map(summaryOf) };
    },
  }),

  defineTool({
    name: 'skill_view',
    title: 'Read a skill',
    description:
      'Returns the full SKILL.md (procedure, when to use it, pitfalls), or one supporting file. Read it before you attach the skill, to decide what to tell the executor.',
    input: z.object({
      skillId: z.string(),
      file: z
        .string()
        .optional()
        .describe('A supporting file inside the skill, by its relative path, such as references/x.md'),
    }),
    async handler({ skillId, file }) {
      const content = await services.skills?.view(skillId, file);
      return typeof content === 'string'
        ? { ok: true, content }
        : fail('NO_SKILL', `Skill or file not found: ${skillId}`);
    },
  }),

  defineTool({
    name: 'skill_attach',
    title: 'Attach a skill to an executor',
    description:
      "Copies the skill into a pane's working folder, where its scripts are within reach, and returns the path. Only when that agent's task needs it, never everything to everyone. Then put a summary of the procedure and the skill's path into your pane_send.",
    input: z.object({ paneId: z.string(), skillId: z.string() }),
    destructive: true,
    async handler({ paneId, skillId }, ctx) {
      kit.guardPane(ctx, paneId);
      const skill = await services.skills?.describe(skillId);
      if (!skill) return fail('NO_SKILL', `Skill does not exist: ${skillId}`);
      const path = await state.workspaces.attachSkillToPane(paneId, skillId);
      if (path === null) return fail('NO_PANE', `Pane does not exist: ${paneId}`);
      const { name, warnings } = skill;
      const warning = warnings.length > 0 ? `SECURITY WARNING: ${warnings.join('; ')}` : '';
      const hint = `Skill "${name}" available at ${path}. Tell the executor in pane_send: when to use it and the path. ${warning}`;
      return { ok: true, path, name, hint };
    },
  }),
];
