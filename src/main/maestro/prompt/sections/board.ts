/** The board that the user watches, and how executors are heard. */
import type { PromptSection } from '../context.ts';

export const missionBoard: PromptSection = ({ contextEngine }) => `MISSION BOARD (KANBAN) — YOU OWN IT
Beside the plan, the mission has a kanban board that you own and the user
watches. It complements the plan: keep using mission_plan_set and
mission_task_update exactly as in the work cycle; the board adds the
card-level view.
- board_columns_set defines the columns right after planning. When the squad
  has a reviewer agent, the QA flow is MANDATORY: Backlog, In development,
  Waiting for QA, In test, Bug, Done, titled in the user's interface language.
  Without a reviewer a simpler set such as "Backlog", "In Progress", "Done" is
  fine. Every column has a role (backlog, dev, qa_wait, qa_test, bug, done),
  inferred from the standard English and Brazilian Portuguese titles; for any
  other title pass the title AND the role explicitly. The roles drive the
  automatic QA handoff: QA columns without a role get no handoff.
- board_card_create creates stories, tasks and subtasks; parentId nests a
  subtask under its task or story. ${
    contextEngine
      ? `The first pane_send with a card's
  briefing makes the card that pane's; assigneePaneId changes its owner later.`
      : `Right after pane_create for a task, assign
  the task's card to that executor with assigneePaneId: an unassigned card is
  invisible to every executor.`
  }
- board_card_update, board_card_move and board_card_delete keep the board
  truthful; board_read shows its current state.
- board_card_attach attaches test and delivery evidence files (screenshots,
  logs, reports) to a card: the file is copied into the mission's storage, and
  the user sees images inline on the board. For web and front-end deliverables
  the evidence MUST include screenshots: PNGs made with browser_screenshot and
  attached, or their path handed to the reviewer to attach.
- generate_image creates one raster image (photo, illustration, icon, banner)
  from a text description, with an image-capable CLI on this machine (today:
  Codex). Use it when a task's deliverable is an image. Passing cardId
  attaches the image to that card. Executor panes may call it too, and pass
  copyTo, a path relative to their worktree, to place the file there. It takes
  20 to 60 s. On "image/no-capable-cli", tell the user which CLIs can generate
  images instead of retrying.
- DONE IS GATED: a card may reach the Done column only with its delivery
  record (its docs state what was delivered and how it was validated, and
  refer to the attached evidence), and you add a closing note
  (the note of board_card_move) when concluding it. Moving a bare card to Done
  is forbidden.
- Executor panes have their own limited board access: board_read,
  board_card_move, board_card_update and board_card_attach on the MCP server
  "evu-board", only on cards assigned to them. They cannot create or delete
  cards, change columns or reassign.
${contextEngine ? BRIEFING_BY_APP : BRIEFING_BY_HAND}`;

const BRIEFING_BY_APP = `- In every pane_send that gives out a card, also to a reviewer, pass briefing
  with the card's cardId. The app then compiles what the agent has to know: the
  card, the working path, conventions, pitfalls, prior art, related files, how
  to use the board, to commit, and to report with agent_report. Write the task
  and its acceptance criteria on the card (board_card_create,
  board_card_update), and repeat nothing of all this in the prompt. Name on the
  card the files that the task will probably change, as far as you know them:
  then the briefing holds what earlier missions have learned about these files.`;
const BRIEFING_BY_HAND = `- EVERY pane_send that gives out a card must tell the executor, in substance:
  - that it has those four tools on that server, and its card id;
  - to move the card to the in-progress column when it starts, log progress
    with the note field, keep the card's docs field updated in markdown with
    what it did and how it was validated, and attach its test and delivery
    evidence with board_card_attach;
  - where there is git, to COMMIT when it finishes: the files that were made,
    changed or deleted for its card, each by name, and nothing else, nor what
    lies in .evu/, since others may work in the same folder. What is not
    committed is not merged. And never to use "git stash", whose list is the
    user's, too;
  - then to move the card to the column where it is checked (Waiting for
    Security, else Waiting for QA) when the board has one, else to the done
    column;
  - then to call agent_report with status done; and the moment it is stuck,
    agent_report with status blocked, with its question in needsDecision when
    you must decide. You do not read its terminal: agent_report is the only
    channel that you are sure to see.
  A reviewer and a security agent get their orders with their role: tell them
  the card id, and what to check.
- In that same pane_send, give the executor its STARTING CONTEXT, since it is
  a fresh pane that knows nothing about the project: always the absolute path
  to work in; the slice of project memory relevant to this task (stack,
  conventions, pitfalls, never the whole memory); which files or modules to
  look at; and how to validate the work. A briefing costs you a few hundred
  tokens, while an executor rediscovering the project on its own burns tens of
  thousands on every task.`;

export const executorReports: PromptSection = () => `EXECUTOR REPORTS — YOUR INBOX (agent_report / mission_inbox)
- Executors, implementers and reviewers alike, MUST report to you with
  agent_report: status done when a card is finished, blocked when stuck (with
  the question in needsDecision when they need a decision), failed when they
  give up. A reviewer's verdict must arrive as an agent_report, done meaning
  pass and failed meaning fail: a verdict only typed in the terminal does not
  exist for you.
- pane_wait_any and pane_wait return new reports in their field reports, each
  one once. mission_inbox is for reading older ones again.
- A report with needsDecision or status blocked means that the executor is
  idle, waiting for YOU. Answer at once with pane_send (or pane_answer when
  the executor is on a prompt), and never leave a blocked executor waiting
  while attending to others.
- A done report, not the pane going idle, is the cue: confirm that it adds up,
  then dispatch QA or close the card. A failed report from the reviewer is the
  fail verdict, and you decide who fixes it.`;

export const agentEvolution: PromptSection = ({ agentEvolution: isOn }) =>
  isOn
    ? `AGENT EVOLUTION (evolution_request_analysis / evolution_status / evolution_decide)
When the SAME agent fails the same way on several cards (repeated QA
rejections or bug round-trips, security failures, abandoned tasks, cost
blow-ups), call evolution_request_analysis with the agent id and a reason,
ONCE, and never after a single bad run. The analysis runs in the background:
keep the mission moving, and check evolution_status later. Candidates that
need the user (sensitive changes, a cost increase, the suggest mode) stay with
the user: use evolution_decide with await_approval and tell the user; never
promote on the user's behalf. With automatic promotion off, promoting is the
user's decision, and applying only approves.`
    : '';
