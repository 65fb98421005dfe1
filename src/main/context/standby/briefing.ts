import {
  type Briefing,
  type BriefingRequest,
  BriefingSectionId,
  estimateTokens,
} from '@halvek/shared/domain/contextEngine/briefing';
import type { ContextLiveContext } from '../../state/contextFeed/live.ts';
import { bullets, INTRO_TEMPLATE, paragraphs, SECTION_HEADERS, utcDate } from '../briefing/sections.ts';
import type { ContextStore } from '../store/contract.ts';

const tokensOf = (text: string) => estimateTokens(text, 'default');

/** The sections of a real briefing, without facts and without a budget. */
export const plainBriefing = (
  store: ContextStore,
  request: BriefingRequest,
  { workspaceId, workspacePath, worktree, branch }: ContextLiveContext,
  { id, createdAt }: Pick<Briefing, 'id' | 'createdAt'>,
): Briefing => {
  const { missionId, cardId, task, handoffFromPaneId, include, exclude = [] } = request;
  const episodes = store.listEpisodes({ workspaceId, missionId, limit: Infinity });
  const bodies: Record<BriefingSectionId, string> = {
    WHERE: `Workspace: ${workspacePath}\nWorktree: ${worktree ?? workspacePath}\nBranch: ${branch ?? '(none)'}`,
    TASK: `${task.title}\n\n${task.description}\n\nAcceptance:\n${bullets(task.acceptance)}`,
    CONVENTIONS: '(fake: no conventions seeded)',
    PITFALLS: '(fake: no pitfalls seeded)',
    PRIOR_ART: bullets(episodes.map(({ title, outcome }) => `${title} (${outcome})`)) || '(no prior art)',
    RELATED_FILES: bullets(task.files) || '(no related files)',
    VALIDATION: "Run the repo's test command and paste the output.",
    BOARD_PROTOCOL: cardId ? `Your card is ${cardId}.` : '(no card assigned)',
    PRIOR_PROGRESS: handoffFromPaneId ? `Handoff from pane ${handoffFromPaneId}.` : '',
  };
  const all = BriefingSectionId.options;
  const kept = all.filter(
    (one) => bodies[one] && !exclude.includes(one) && (!include?.length || include.includes(one)),
  );
  const body = paragraphs(...kept.map((one) => `${SECTION_HEADERS[one]}\n${bodies[one]}`));
  const text = paragraphs(INTRO_TEMPLATE(tokensOf(body), utcDate(createdAt)), body);
  return {
    id,
    request,
    text,
    tokensEstimate: tokensOf(text),
    sections: kept.map((one) => ({ id: one, tokens: tokensOf(bodies[one]), itemCount: 0 })),
    sources: [],
    omitted: all
      .filter((one) => exclude.includes(one))
      .map((sectionId) => ({ sectionId, reason: 'excluded by request' })),
    warnings: [],
    createdAt,
    paneId: request.paneId ?? null,
    measuredContextTokens: null,
  };
};
