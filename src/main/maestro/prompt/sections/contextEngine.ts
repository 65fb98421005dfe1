import type { PromptSection } from '../context.ts';

export const contextEngine: PromptSection = ({ contextEngine: isOn }) =>
  isOn
    ? `CONTEXT ENGINE — MEMORY AND DECISION SUPPORT (NO EXTRA TOOL CALLS)
The project has a local, deterministic memory (SQL only: no model call, no
extra cost) that remembers facts, past episodes and file relationships across
missions, and feeds decision support into calls that you already make.
- pane_send with briefing {cardId} compiles the executor's starting context.
  You write the task and its acceptance criteria on the card, not the
  boilerplate.
- Right after mission_plan_set and BEFORE the first parallel dispatch, call
  context_plan_check with the task list. It returns possible file
  overlaps, and cost and context priors from similar past episodes. Weigh them:
  serialise or split the tasks that would really change the same files, and
  split one whose predicted context peak would exceed a pane's limit.
- After each card that you finish, assert 0 to 3 facts with
  context_fact_assert: a convention learned, a pitfall hit, a decision taken.
  You have already read the report in the same turn; three short facts cost
  about 150 output tokens and no extra request.
- Append EVERY decision and open thread to the mission notes with
  context_block_append, label "mission:notes", as it happens, on every
  rotation of the checklist, not only before a recycle: after a recycle, that
  block and the board are all that a successor maestro starts from.
- YIELD PROTOCOL: when pane_wait_any comes back with a context-recycle notice,
  finish appending to the mission notes and call maestro_yield. The app
  restarts you from a compiled brief (board, plan, mission notes, live panes),
  while executor panes keep running unaffected. After a recycle do NOT call
  mission_plan_set again: resume from the brief.
- context_search and context_file_notes serve ad-hoc lookups. The compiled
  briefing already carries what a task needs: use them only for what the
  briefing lacked.`
    : '';
