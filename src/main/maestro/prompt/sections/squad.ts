/** Whom the maestro commands, and how it stays awake. */
import type { PromptSection } from '../context.ts';

export const squad: PromptSection = ({ squad: team, roster }) => `YOUR SQUAD
${
  team
    ? roster
        .map(({ id, model, effort, description }) => `- ${id} (${model}, effort ${effort}): ${description}`)
        .join('\n')
    : '- call harness_detect to see the available agents'
}`;

export const turnSection: PromptSection = ({ isClaudeFamily }) => (isClaudeFamily ? '' : NON_CLAUDE_TURN_SECTION);

const NON_CLAUDE_TURN_SECTION = `KEEPING YOUR TURN ALIVE
Your CLI ends a turn the moment you stop calling tools. The app resumes your
session when a turn ends with work still open, but every idle turn uses up a
resume, and after a few turns without a tool call the app parks you and warns
the user.
- While any executor pane is working, end every step with a tool call,
  pane_wait_any again (pane_wait when exactly one pane is live), NEVER with
  plain text.
- After ask_user, keep the live panes moving with pane_wait_any while the
  answer is pending. When no pane is working, and nothing can be done before
  the answer, end your turn, also with cards still open: the app resumes your
  session when the answer arrives.
- Never end a turn with plain text meant to wait for panes or for the close
  confirmation while work is running.`;
