/** The security agent equips itself for an audit: a few skills, each told to the maestro. */
import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { text } from '@halvek/shared/schema';
import { z } from 'zod';
import type { ToolKit } from '../kit/index.ts';
import { knownSkillCandidates, scoreCandidate } from '../kit/skillCandidates.ts';
import { defineTool, fail } from '../tool.ts';
import type { SkillInstallResult } from './skillPorts.ts';

/** Skills that one security pane may install by itself in a mission. */
const AUTONOMOUS_INSTALL_CAP = 5;

const InstallRequest = z
  .object({
    skillId: z
      .string()
      .optional()
      .describe('As skill_search returned it. With an origin that holds several skills: which one'),
    origin: z
      .string()
      .optional()
      .describe('A GitHub owner/repo, a repository URL, a .zip URL or an absolute local path'),
  })
  .refine(({ skillId, origin }) => Boolean(skillId ?? origin), 'pass skillId or origin');

export const securitySkillTools = ({ state, services, securityPaneFor, currentCardFor }: ToolKit) => {
  const installs = new Map<string, number>();
  const keyOf = (missionId: string, paneId: string) => `${missionId}::${paneId}`;
  const countOf = (key: string) => installs.get(key) ?? 0;
  const leftOf = (key: string) => Math.max(0, AUTONOMOUS_INSTALL_CAP - countOf(key));

  const install = async (origin: string, one: string): Promise<SkillInstallResult> => {
    if (!services.skillInstaller) throw new Error('skills cannot be installed in this build');
    return isAbsolute(origin) && existsSync(origin)
      ? services.skillInstaller.installFromPath(origin, { one })
      : services.skillInstaller.installFromLink(origin, { one });
  };

  return [
    defineTool({
      name: 'skill_search',
      title: 'Search skills for this project',
      description:
        "Searches the sources that the app already knows (the local store, the product catalogue, the skills that the project's skill reviews recommended), and returns each candidate with its origin, hasScripts and the warnings of the install scan, so that you judge before you install. Reserved for the security agent (agentId=security); every other pane is refused with SECURITY_AGENT_ONLY. Use it only when your preloaded skills do not cover the project's stack, prefer few skills of high quality, and disclose on the card what you install.",
      input: z.object({ query: text(1, 200).min(2), limit: z.int().min(1).max(20).default(8) }),
      callers: 'pilot',
      async handler({ query, limit }, ctx) {
        const { pane, missionId } = securityPaneFor(ctx, 'skill_search');
        const terms = query
          .toLowerCase()
          .split(/[^a-z\d+.#-]+/)
          .filter((term) => term.length > 1);
        const results = (await knownSkillCandidates(state, services))
          .map((candidate) => ({ candidate, score: scoreCandidate(candidate, terms) }))
          .filter(({ score }) => score > 0)
          .toSorted((a, b) => b.score - a.score || a.candidate.name.localeCompare(b.candidate.name))
          .slice(0, limit)
          .map(({ candidate }) => candidate);
        return {
          ok: true,
          query,
          results,
          installsLeft: leftOf(keyOf(missionId, pane.id)),
          hint:
            results.length > 0
              ? 'Install at most what this project genuinely needs, with skill_install. A candidate with hasScripts or warnings is code you did not write: read it before relying on it, and disclose it on the card.'
              : 'Nothing matched the sources this app knows. If you already know a trustworthy skill, install it by link with skill_install({ origin: "owner/repo" }); otherwise audit with what you have and say so on the card — do not go hunting on your own.',
        };
      },
    }),

    defineTool({
      name: 'skill_install',
      title: 'Install a skill for this audit',
      description: `Installs one skill into the local store, by the skillId that skill_search returned or by an origin, and returns its path, hasScripts and warnings. Installing only copies files: no script of the skill is ever executed, then or later; running one is your own decision, in your task, after reading it. A skill that ships scripts or trips the scan is installed but NOT attached to your pane: review its scripts before relying on it, and disclose it on the card. Reserved for the security agent (agentId=security). At most ${AUTONOMOUS_INSTALL_CAP} installs of your own per mission; beyond that, ask the maestro with agent_report and needsDecision. Every install is logged to the maestro's inbox and to the card's activity.`,
      input: InstallRequest,
      callers: 'pilot',
      destructive: true,
      async handler({ skillId, origin: link }, ctx) {
        const { pane, missionId } = securityPaneFor(ctx, 'skill_install');
        const key = keyOf(missionId, pane.id);
        // The skill is in the store all the same: the agent can read it there, and the maestro must hear of it.
        const attach = (id: string) =>
          state.workspaces.attachSkillToPane(pane.id, id).catch((error) => {
            console.error(`[skills] "${id}" was not copied to pane ${pane.id}:`, error);
            return null;
          });

        const present = skillId ? await services.skills?.describe(skillId) : null;
        if (present) {
          const { id, name, origin, path, hasScripts, warnings } = present;
          return {
            ok: true,
            skillId: id,
            name,
            origin,
            path,
            alreadyInstalled: true,
            hasScripts,
            warnings,
            attachedPath: hasScripts || warnings.length > 0 ? null : await attach(id),
            installsLeft: leftOf(key),
            hint: `Already in the store — nothing was downloaded and no install was spent. Read it in ${path}.`,
          };
        }

        const known = (await knownSkillCandidates(state, services)).find(
          (candidate) => (skillId && candidate.skillId === skillId) || (link && candidate.origin === link),
        );
        const source = link || known?.origin;
        if (!source) {
          return fail(
            'NO_SKILL_ORIGIN',
            `There is no install link for "${skillId}" — the app only knows its name. Call skill_search first and pass an \`origin\` (GitHub owner/repo, repo URL or .zip URL).`,
          );
        }
        if (countOf(key) >= AUTONOMOUS_INSTALL_CAP) {
          return fail(
            'SKILL_INSTALL_CAP',
            `You have already installed ${countOf(key)} skills on your own in this mission (cap ${AUTONOMOUS_INSTALL_CAP}). Stop installing and ask the maestro with agent_report needsDecision: say which skill you want, its origin and why this audit needs it.`,
          );
        }

        installs.set(key, countOf(key) + 1); // before the wait, so that calls side by side keep to the cap
        const giveBack = (message: string) => {
          installs.set(key, countOf(key) - 1);
          return fail('INSTALL_FAILED', message);
        };
        let result: SkillInstallResult;
        try {
          result = await install(source, skillId ?? (known?.installed === false ? known.name : ''));
        } catch (error) {
          return giveBack(`Install from "${source}" failed: ${(error as Error).message}`);
        }
        const [skill] = result.installed;
        if (!skill) {
          const reason = result.skipped.join('; ') || 'no SKILL.md found at the origin';
          return giveBack(`Install from "${source}" produced no skill: ${reason}`);
        }

        const { id, name, hasScripts, warnings, path } = skill;
        const origin = skill.origin ?? source;
        const found = warnings.join('; ');
        const isRisky = hasScripts || warnings.length > 0;
        const attachedPath = isRisky ? null : await attach(id);
        const notAttached = isRisky ? 'NOT attached (needs review)' : 'NOT attached (no copy could be made)';
        const placement = attachedPath ? 'attached to its pane' : notAttached;
        state.inbox.inboxPush({
          missionId,
          paneId: pane.id,
          status: 'progress',
          cardId: currentCardFor(missionId, pane.id),
          summary: `security agent installed the skill "${name}" (${id}) from ${origin} — hasScripts=${hasScripts}, warnings=${found || 'none'}, ${placement}. ${countOf(key)}/${AUTONOMOUS_INSTALL_CAP} autonomous installs used this mission.`,
        });
        return {
          ok: true,
          skillId: id,
          name,
          origin,
          path,
          hasScripts,
          warnings,
          attachedPath,
          skipped: result.skipped,
          installsLeft: leftOf(key),
          ...(isRisky && {
            warning: `SECURITY WARNING — "${name}" ${hasScripts ? 'ships executable scripts' : 'tripped the install scan'}${found && `: ${found}`}. It was installed but NOT attached to your pane and NOTHING of it was executed. Read the scripts in ${path} before relying on it, and disclose this on the card.`,
          }),
          hint: isRisky
            ? `Read it in ${path} BEFORE using it, and write on the card which skill you installed, from where, and what the scan flagged.`
            : `Installed and available at ${attachedPath ?? path}. Say on the card which skill you installed and why this project needed it.`,
        };
      },
    }),
  ];
};
