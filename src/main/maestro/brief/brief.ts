/** What a maestro is told first: the mission, and what is known about the project. */

/** Stands before every later message, so that the maestro knows the user's words from ours. */
export const MID_MISSION_MARKER = '[USER MESSAGE DURING MISSION]';
export const asUserMessage = (text: string): string => `${MID_MISSION_MARKER} ${text}`;
export const asAppMessage = (text: string): string => `[EVU APP — automatic message, not from the user] ${text}`;
/** The maestro's standing instructions refer to this heading. */
export const E2E_HEADING = 'END-TO-END TEST FLOW REQUESTED';

type MissionBriefParts = {
  brief: string;
  stack: string; // this block and the next begin with their own blank line, or are empty
  attachments: string;
  memory: string;
  resumeContext: string; // empty on a first start
};

export const composeMissionBrief = ({ brief, stack, attachments, memory, resumeContext }: MissionBriefParts): string =>
  `${brief}${stack}${attachments}${formatProjectMemory(memory)}${resumeContext && `\n\n${resumeContext}`}`;

export const formatProjectMemory = (summary: string): string =>
  summary.trim() && `\n\n[PROJECT MEMORY — what is already known about this project]\n${summary.trim()}`;

type FirstTurn = {
  missionId: string;
  brief: string;
  maxUsd: number | null;
  e2e: boolean;
  scheduled: boolean;
  resuming: boolean; // every start but the first
};

export const buildBrief = ({ missionId, brief, maxUsd, e2e, scheduled, resuming }: FirstTurn): string =>
  [
    `missionId: ${missionId}`,
    '',
    "USER'S BRIEF:",
    brief,
    '',
    maxUsd === null
      ? 'No cost ceiling set, but be economical.'
      : `Cost ceiling for this mission: $${maxUsd.toFixed(2)}. The app aborts automatically if it is exceeded.`,
    ...(e2e ? ['', E2E_BLOCK] : []),
    ...(scheduled ? ['', resuming ? SCHEDULED_RESUME_BLOCK : SCHEDULED_RUN_BLOCK] : []),
  ].join('\n');

const E2E_BLOCK = `${E2E_HEADING}
The user asked for a visible end-to-end validation of this mission. Plan a dedicated end-to-end task and card, and
follow the section END-TO-END TEST FLOW of your instructions: classify the demand as frontend-only, backend-only or
full-stack, and state the classification to the reviewer. For full-stack demands the reviewer runs Playwright in headed
mode over the whole user journey, so that the user can watch it live.`;

export const SCHEDULED_RUN_BLOCK = `RECURRING SCHEDULED RUN — EXECUTE IT NOW
- A recurring schedule started this mission. The brief above is identical on every run: the same brief arriving again is
  the schedule working, not a duplicate, a replay or a mistake. This run is a new request: execute it fresh, now, against
  the current state of the world.
- NEVER refuse, skip or cut short this run because the brief equals that of an earlier mission, or because project memory,
  earlier missions, their boards or files show that an earlier run already did it. Earlier runs are not this run: redo the
  work now, to produce this run's own result.
- Use what earlier runs left behind (known paths, conventions, pitfalls) only to do the work better, never as evidence
  that there is nothing to do.
- Finish with mission_finish, summarising this run's result.`;

export const SCHEDULED_RESUME_BLOCK = `RECURRING SCHEDULED RUN — RESTARTED, CONTINUE IT
- A recurring schedule started this mission, and it is now being restarted (resume, retry or context recycle). The MISSION
  RESUME section above is this run's own progress: continue from there, and never redo its done tasks.
- Earlier runs of the schedule and other missions are still no reason to refuse or skip the remaining work: finish what
  this run has not done yet.
- Finish with mission_finish, summarising this run's result.`;
