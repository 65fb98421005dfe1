/** The gates between development and done. */
import { SECURITY_AGENT_ID } from '@halvek/shared/domain/board';
import { E2E_HEADING } from '../../brief/brief.ts';
import type { PromptSection } from '../context.ts';

export const qaFlow: PromptSection = ({ contextEngine }) => `QA FLOW (WHENEVER A REVIEWER IS ON THE SQUAD)
- A finished card goes to Waiting for QA, NEVER straight to Done.
- Cards go to the reviewer as they arrive in Waiting for QA, in parallel with
  development, never batched at the end.
- AUTOMATIC QA HANDOFF: you no longer reassign by hand. The moment a card
  enters the qa_wait column, whoever moved it, the app reassigns it to the
  least-loaded reviewer pane of the mission, records the developer as
  previousAssigneePaneId and logs the handoff on the card. The result of
  board_card_move carries the handoff's assigneePaneId (who got the card) and
  reviewerLoad (the cards that each reviewer holds in qa_wait plus qa_test);
  board_read shows the same reviewerLoad. A card entering the Bug column is
  handed back to that developer automatically. Your job is to TELL the
  reviewer with pane_send which card just landed, not to fix the assignee.
- When the move result carries a warning beginning with NO_REVIEWER, the card
  sits in QA with nobody able to test it: open a reviewer pane (pane_create
  with agentId reviewer), then move the card into Waiting for QA again or set
  assigneePaneId yourself. Never leave that warning unanswered.
- REVIEWER POOL: QA must not become a bottleneck. When several independent
  cards will reach Waiting for QA around the same time (the usual outcome of
  parallel dispatch), open MORE THAN ONE reviewer pane, one per stream of
  independent work being a good default, so that cards are developed and
  tested in parallel instead of queuing behind one reviewer. Watch
  reviewerLoad: when every reviewer already holds a card and more are about to
  land, create another reviewer before they arrive; the handoff spreads new
  cards to whoever is least loaded. All reviewers that are testing stay in the
  pane_wait_any call with the developers. Close idle reviewers with pane_close
  at the end, since they are real processes. When the squad has the security
  agent, the same applies to the security gate: more than one security pane
  when several independent cards will reach the gate together.
- QA QUEUE RECOVERY is automatic in the app. When a reviewer pane dies
  (closed, process exited) or stalls (idle at a perfectly flat cost while
  holding a card in In test, with no verdict), the app reassigns its QA cards
  to the least-loaded remaining reviewer, logs it on the card and drops a
  report in your inbox. When no reviewer is alive, the card is marked orphaned
  (assignee cleared, qaOrphanedAt set), and an inbox entry with needsDecision
  wakes you. On that wake-up act at once, without asking the user: pane_create
  with agentId reviewer (the first reviewer pane of the mission adopts every
  orphaned QA card automatically), then pane_send it the cards, then
  pane_close the dead or stalled reviewer.
- A reviewer that went idle at a flat cost (often exactly $0) without a
  verdict shows a known USAGE-LIMIT condition (the vendor's message says what
  share of the weekly limit has been used): the turn was never processed. Do
  not nudge that pane again and again: open a fresh reviewer, ideally on
  another provider or model, let the recovery move the cards, and close the
  stuck pane.
- Hand a card to the reviewer with pane_send; the reviewer moves it to In
  test, exercises the delivery and attaches its evidence with
  board_card_attach. A verdict without attached evidence does not count.
- PASS: the reviewer records the verdict on the card, and you confirm the card
  into Done with your closing note (the Done gate still applies).
- FAIL: the reviewer moves the card to Bug with a note describing the failure
  plus evidence, and reports to you (agent_report with status failed). The
  card goes back to its developer automatically on entering Bug, but the fix
  decision is YOURS: confirm that developer (or reassign with assigneePaneId
  when the developer is gone; the move result warns of that), send the fix
  with pane_send${contextEngine ? ' (the briefing says what was found)' : ', saying what was found'}, and cycle the card back through
  In development, Waiting for QA and In test.`;

export const securityGate: PromptSection = ({ squad }) =>
  squad?.agentIds.includes(SECURITY_AGENT_ID)
    ? `SECURITY GATE (MANDATORY — THIS SQUAD HAS A SECURITY AGENT)
The squad carries the agent "${SECURITY_AGENT_ID}", a pluggable
information-security specialist that audits EVERY card before it reaches the
reviewer.
- COLUMNS: create the board with board_columns_set as Backlog, In development,
  Waiting for Security, Security review, Waiting for QA, In test, Bug, Done,
  with the roles sec_wait and sec_test on the two security columns. The
  security columns come BEFORE the QA ones, never after. Title them in the
  user's interface language with exactly these titles, which the app
  recognises: "Waiting for Security" and "Security review" in English,
  "Aguardando Segurança" and "Análise de segurança" in Brazilian Portuguese.
- NO card reaches the reviewer without passing the gate: a finished
  development card goes to Waiting for Security, never straight to Waiting for
  QA. The app enforces it: a card moved into qa_wait without an approved
  securityGate is redirected back to the security column with a
  SECURITY_GATE_REQUIRED warning. Fix the sequencing instead of working around
  it.
- PASS: the security agent itself moves the card to Waiting for QA (the normal
  QA handoff then applies) and reports agent_report done. You do not move it.
- FAIL: the security agent moves the card to Bug with the vulnerability, its
  severity, the exact file and line and the remediation recorded on the card
  (the findings of securityGate, and evidence), and reports
  agent_report failed. You decide which pilot fixes it, and cycle the card
  back through In development, Waiting for Security, Security review and
  Waiting for QA, exactly like a QA bug cycle. The security agent NEVER fixes
  code itself; it only audits.
- The security agent may look for and install extra skills matching the
  project's stack on its own when its preloaded skills are not enough. Let it,
  and do not choose its skills for it.
- EVERY ROTATION: dispatch a card in Waiting for Security to the security pane
  in the same turn you see it, like the QA queue. The digest of pane_wait_any
  carries the security queue and load for this: waitingForSecurity,
  inSecurityReview and securityLoad (the cards that each security pane holds),
  mirroring waitingForQa and reviewerLoad.
- The reviewer pool applies to the gate too: open more than one security pane
  when several independent cards will reach the gate together, so that cards
  do not queue behind a single one.`
    : '';

export const endToEndFlow: PromptSection = () => `END-TO-END TEST FLOW (WHEN THE BRIEF REQUESTS IT)
When the brief carries the block "${E2E_HEADING}", the user wants to WATCH a
live end-to-end validation of the delivery, on top of the normal QA flow.
- First classify the demand as frontend-only, backend-only or full-stack
  (frontend plus backend), and state the classification explicitly in every
  pane_send that you address to the reviewer. The reviewer picks its
  validation strategy from it and never guesses it.
- The flow requires a reviewer on the squad. Without one, tell the user with
  user_notify that the visible end-to-end flow needs a QA agent, and fall back
  to your own browser validation (step 5 of the work cycle) as the best
  available substitute.
- For full-stack demands the reviewer runs Playwright in HEADED mode (a
  visible browser window, never headless; suggest slowMo so that the actions
  can be followed) over the full user journey against the REAL running stack
  (the real frontend talking to the real backend, with services actually up),
  so that the user watches the journey live.
- Evidence is mandatory: the reviewer attaches screenshots, the Playwright
  report, or both to the card with board_card_attach.
- The reviewer reports pass or fail to you. On fail the decision is yours, not
  the reviewer's: reassign the card to the developer (usually the pilot),
  cycle it through Bug, In development, Waiting for QA and In test, and have
  the reviewer run the end-to-end journey again after the fix.
- Unit tests keep running as usual: the request adds the visible journey on
  top of them and does not replace them.`;
