/** The texts of a briefing's sections. */
import type { BriefingSectionId, BriefingTask } from '@halvek/shared/domain/contextEngine/briefing';
import { BOARD_GATES, type BoardGate } from '@halvek/shared/domain/boardGate';
import type { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import type { ContextEpisode, ContextFact } from '@halvek/shared/domain/contextEngine/knowledge';
import { cutText } from '@halvek/shared/values';
import type { ContextLiveContext } from '../../state/contextFeed/live.ts';
import { stalePaths } from '../search/subjects.ts';
import type { ContextNeighbour } from '../store/contract.ts';

export const SECTION_HEADERS: Record<BriefingSectionId, string> = {
  WHERE: '## WHERE',
  TASK: '## TASK',
  CONVENTIONS: '## CONVENTIONS',
  PITFALLS: '## PITFALLS',
  PRIOR_ART: '## PRIOR ART ON THESE FILES',
  RELATED_FILES: '## RELATED FILES',
  VALIDATION: '## HOW TO VALIDATE',
  BOARD_PROTOCOL: '## BOARD PROTOCOL',
  PRIOR_PROGRESS: '## PRIOR PROGRESS ON THIS CARD',
};
export const IMAGES_HEADER = '## IMAGES';

export const INTRO_TEMPLATE = (tokens: number, date: string): string =>
  `[BRIEFING compiled by the Evu context engine — ${tokens} tokens, ${date}]`;
export const utcDate = (at: number): string => new Date(at).toISOString().slice(0, 10);

/** A line of a quoted text could pass for the header of a section, and what follows be taken for an order. */
const indented = (text: string): string => text.replace(/[\r\n]+/g, '$&  ');
export const bullets = (items: readonly string[]): string => items.map((item) => `- ${indented(item)}`).join('\n');
export const paragraphs = (...parts: (string | false | null | undefined)[]): string =>
  parts.filter(Boolean).join('\n\n');
const titledList = (title: string, items: readonly string[]) => items.length > 0 && `${title}\n${bullets(items)}`;

export const renderWhere = ({ worktree, workspacePath, branch, missionId }: ContextLiveContext): string =>
  [
    `Path: ${worktree ?? workspacePath}`,
    `Branch: ${branch ?? '(unknown)'}`,
    `Mission: ${missionId}`,
    ...(worktree ? [`Workspace: ${workspacePath}`] : []),
  ].join('\n');

export const renderTask = ({ title, description, acceptance, files }: BriefingTask): string =>
  paragraphs(
    title.trim(),
    description.trim(),
    titledList('Acceptance:', acceptance),
    titledList('Known files:', files),
  );

/** Most facts outlive a change of their file, so they stay; but whoever reads one is told to look. */
const factLines = (facts: readonly ContextFact[], gone: ReadonlySet<string> = new Set()) =>
  facts.map((fact) => {
    const changed = stalePaths(fact);
    if (fact.kind === 'memory_item') {
      // What the project's memory file says, it says today; but it may still name a file that is no longer there.
      const missing = changed.filter((path) => gone.has(path)).join(', ');
      return fact.statement + (missing && ` (check it: ${missing} renamed or deleted since)`);
    }
    const doubt = changed.length > 0 ? ` (check it: ${changed.join(', ')} changed since)` : '';
    return `[${fact.subject}] ${fact.statement}${doubt}`;
  });

/** `gone`: the files that the project no longer has. */
export const renderFactList = (facts: readonly ContextFact[], gone: ReadonlySet<string>, emptyText: string): string =>
  bullets(factLines(facts, gone)) || emptyText;

const REPORT_CHARS = 240;
const inShort = (text: string) => {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > REPORT_CHARS ? `${cutText(line, REPORT_CHARS - 1)}…` : line;
};

export const renderPriorArt = (episodes: readonly ContextEpisode[], notes: readonly ContextFact[]): string =>
  bullets([
    ...factLines(notes),
    ...episodes.map(({ title, outcome, summary, lastReport }) =>
      [`${title} (${outcome})`, inShort(summary ?? lastReport ?? '')].filter(Boolean).join(': '),
    ),
  ]) || '(no prior art on these files)';

export const renderRelatedFiles = (
  {
    likely,
    neighbours,
    collisions,
  }: {
    likely: readonly string[];
    neighbours: readonly ContextNeighbour[];
    collisions: readonly { paneId: string; cardIds: string[]; path: string }[];
  },
  emptyText: string,
): string =>
  paragraphs(
    bullets([
      ...likely.map((path) => `${path} (changed by similar cards)`),
      ...neighbours.map(({ path, kind, weight }) => `${path} (${kind}, weight ${weight.toFixed(2)})`),
    ]),
    titledList(
      'Live collisions:',
      collisions.map(
        ({ paneId, cardIds, path }) =>
          `pane ${paneId}${cardIds.length > 0 ? ` (card ${cardIds.join(', ')})` : ''} is also touching ${path}`,
      ),
    ),
  ) || emptyText;

export const renderValidation = (acceptance: readonly string[]): string =>
  bullets(acceptance) || "Run the repo's real test and typecheck scripts and paste the output.";

/** `gate`: whose columns the agent works in; null for those who do the work. `evidence`: the folder for its files. */
export const boardProtocol = (
  { cardId, gate, evidence }: { cardId: string; gate: BoardGate | null; evidence: string },
  { boardColumns, hasGit }: Pick<ContextLiveContext, 'boardColumns' | 'hasGit'>,
): string => {
  const find = (wanted: BoardColumnRole) => boardColumns.find(({ role }) => role === wanted);
  const titleOf = (wanted: BoardColumnRole) => find(wanted)?.title ?? wanted;
  // Finished work is audited first, where there is an audit.
  const next = find('sec_wait') ?? find('qa_wait') ?? find('done');
  const used = gate ? COLUMNS_OF_GATE[gate].map(find) : [find('dev'), next];
  const ids = used.flatMap((column) => (column ? `"${column.title}" ${column.id}` : []));
  return [
    `BOARD PROTOCOL — You have MCP tools board_read / board_card_move / board_card_update /
board_card_attach on the server "evu-board" (only on cards assigned to you), plus
context_search / context_file_notes / context_fact_assert / context_briefing_read.`,
    // One list serves all folders of a repository. With nothing to put there, "stash" ends well, and "pop" takes another's.
    ...(hasGit
      ? ['Never use "git stash": its list is the user\'s, too, and you could take their work. Commit instead.']
      : []),
    gate
      ? checkerProtocol(cardId, gate, evidence, titleOf)
      : developerProtocol({ cardId, evidence, hasGit }, next?.title ?? 'Done'),
    ...(ids.length > 0 ? [`Column ids: ${ids.join(', ')}.`] : []),
  ].join('\n');
};

const COLUMNS_OF_GATE: Record<BoardGate, readonly BoardColumnRole[]> = {
  reviewer: ['qa_test', 'bug'],
  security: ['sec_test', 'qa_wait', 'bug'],
};

/**
 * Others may be at work in the same folder, or it is the user's own, with drafts and secrets that git doesn't know yet. When a
 * hook reformats files that are committed by name, git keeps their old text staged, which would hold up the merge.
 */
const HOW_TO_COMMIT = `COMMIT the files that were made, changed or deleted for your card, each by name (what is not
committed is not merged; \`git status\` shows what is left): \`git add -- FILES\` for the new ones, then for all
\`git commit -m "TITLE" -- FILES\` and, as a hook may have reformatted them, \`git reset -q -- FILES\`.
Commit nothing else, nor what lies in .evu/: other files are the user's, or of agents still at work on them.
Then `;

const developerProtocol = (
  { cardId, evidence, hasGit }: { cardId: string; evidence: string; hasGit: boolean },
  nextColumn: string,
) => `Your card is ${cardId}. Move it to the in-progress column when you start. Log progress with
the \`note\` field. Keep the card's \`docs\` in markdown with what you did and how you validated
it — update it after EVERY milestone: this pane can be closed at the context limit without
warning, and only what is in \`docs\`, in agent_report, or on disk survives. Attach
test/delivery evidence with board_card_attach (or drop files in ${evidence}/). When you
finish, ${hasGit ? HOW_TO_COMMIT : ''}move the card to "${nextColumn}" and call agent_report (status done). Call agent_report
(blocked / needsDecision) the moment you are stuck. The maestro does not read your terminal.`;

const checkerProtocol = (
  cardId: string,
  gate: BoardGate,
  evidence: string,
  titleOf: (role: BoardColumnRole) => string,
) => `You check card ${cardId}, which somebody else has built. Move it to "${titleOf(BOARD_GATES[gate].testRole)}" when you
start. Attach your evidence with board_card_attach (or drop files in ${evidence}/), and record
the verdict with board_card_update BEFORE you move the card on: it is not yours afterwards.
${
  gate === 'security'
    ? `The verdict goes into \`securityGate\`: its status ("passed" or "failed"), summary and findings;
leave the developer's \`docs\` as they are.
PASS: move the card to "${titleOf('qa_wait')}", then call agent_report (status done).`
    : `The verdict, and how you tested, go into \`note\`; leave the developer's \`docs\` as they are.
PASS: leave the card where it is and call agent_report (status done); the maestro closes it.`
}
FAIL: move the card to "${titleOf('bug')}", then call agent_report (status failed).
Call agent_report (blocked / needsDecision) the moment you cannot check it. The maestro does not
read your terminal.`;

export const renderPriorProgress = (paneId: string, docsExcerpt: string | null, lastReport: string | null): string => {
  const known = paragraphs(
    docsExcerpt && `Predecessor's card docs (first 1,200 chars):\n  ${indented(docsExcerpt)}`,
    lastReport && `Last report: ${indented(lastReport)}`,
  );
  return `Handoff from pane ${paneId}.\n${known ? `\n${known}` : '(no docs or report found for the predecessor)'}`;
};
