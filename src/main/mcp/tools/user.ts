/** How the maestro talks to the person, and where the person finds what the mission runs. */
import { text } from '@halvek/shared/schema';
import { z } from 'zod';
import type { ToolKit } from '../kit/index.ts';
import { userWaits } from '../kit/unheard.ts';
import { say } from '../texts.ts';
import { defineTool, fail } from '../tool.ts';

export const userTools = ({ state, services }: ToolKit) => [
  defineTool({
    name: 'preview_services_set',
    title: 'Declare the running services of the mission',
    description:
      "Tells the app, and the Preview tab of the companion, which URLs the project is serving: the front-end's development server, the API, its documentation page. Replaces the mission's declared set. The app also detects services from the output of the panes; a declared one wins over a detected one on the same host and port. Give URLs as seen on this machine.",
    input: z.object({
      missionId: z.string().optional(),
      services: z.array(
        z.object({
          label: z.string().min(1),
          url: z.url(),
          kind: z.enum(['web', 'api', 'docs', 'unknown']).optional(),
        }),
      ),
    }),
    handler({ missionId: named, services: declared }, ctx) {
      const missionId = named ?? ctx.missionId;
      if (!missionId) {
        return fail('NO_MISSION', 'preview_services_set needs a missionId (none in the call or the caller identity).');
      }
      if (ctx.missionId !== null && missionId !== ctx.missionId) {
        return fail('FOREIGN_MISSION', `Mission "${missionId}" is not the caller's mission.`);
      }
      if (!state.get().missions.some(({ id }) => id === missionId)) {
        return fail('NO_MISSION', `Mission "${missionId}" does not exist.`);
      }
      const running = services.runningServices?.();
      if (!running) return fail('PREVIEW_UNAVAILABLE', 'Running-service detection is not enabled in this Evu.');
      try {
        return { ok: true, services: running.setDeclared(missionId, declared) };
      } catch (error) {
        return fail('BAD_URL', (error as Error).message);
      }
    },
  }),

  defineTool({
    name: 'user_notify',
    title: 'Notify the user',
    description:
      'Shows a message in the app, and speaks it when the maestro voice is on. Use it sparingly, for milestones and blockers. When the user must decide something before work can go on, use ask_user instead: it is spoken, and tracked as a pending decision.',
    input: z.object({ message: z.string(), level: z.enum(['info', 'warn', 'error']).default('info') }),
    handler({ message, level }, { missionId }) {
      state.notify(message, level, missionId === null ? undefined : { missionId });
      if (missionId !== null) state.missions.rememberSaid(missionId, 'maestro', message);
      return { ok: true };
    },
  }),

  defineTool({
    name: 'ask_user',
    title: 'Ask the user for a decision (spoken)',
    description:
      'Escalates a decision to the user: the question is shown, spoken and tracked as a pending decision, of which the user is reminded once while the mission stays stopped on it. Call it whenever work cannot go on without the user (an ambiguous brief, a destructive choice, credentials, scope) instead of stalling silently. The answer arrives as a message marked [USER MESSAGE DURING MISSION]. Do not wait for it in a call: end your turn once there is nothing else to do, also while panes work. The app wakes you with the answer, and with whatever happens before. Keep the question short and self-contained, and list the options when there are clear alternatives.',
    input: z.object({
      question: text(1, 1000).describe("The decision that you need, in the user's language"),
      choices: z.array(z.string().min(1)).max(6).optional().describe('Clear alternatives'),
      context: text(2000).optional().describe('Why it matters; shown, not spoken'),
      closeMission: z
        .boolean()
        .optional()
        .describe(
          'true when you ask whether the mission may be closed. The app records the consent, which unlocks mission_finish.',
        ),
    }),
    handler({ question, choices = [], context, closeMission }, ctx) {
      const { missionId } = ctx;
      if (missionId === null) {
        return fail('NO_MISSION', 'ask_user needs a mission identity — the relay was started without --mission.');
      }
      if (userWaits(state, ctx)) {
        return {
          ok: true,
          asked: false,
          hint: 'Your question was NOT asked: the user has written to you meanwhile. Read `userMessages`, and ask again only if your question still stands.',
        };
      }
      // In the user's words, whatever the maestro writes.
      const shown = closeMission && choices.length > 0 ? [say('close'), say('keepOpen')] : choices;
      const asked = shown.length > 0 ? say('withChoices', { question, choices: shown.join(', ') }) : question;
      state.notify(context ? `${asked} — ${context}` : asked, 'warn', { missionId });
      state.missions.rememberSaid(missionId, 'maestro', context ? `${context}\n${asked}` : asked, { asks: true });
      state.missions.userAsked(missionId, question, { closes: closeMission === true, choices: shown });
      state.announceVoice(missionId, say('askSpoken', { asked }), 'warn');
      return {
        ok: true,
        asked: true,
        spoken: state.getSettings().maestroVoiceEnabled,
        hint: 'The user was notified (and heard it, if the Halvek voice is on). The reply arrives as a [USER MESSAGE DURING MISSION]. Give out what can go on without it, then end your turn: the reply begins the next one, and so does a report or a pane that finishes or asks something.',
      };
    },
  }),
];
