/** What the store and the live mission know for a task, as the whole text of each section. */
import type { BriefingRequest, BriefingSectionId, BriefingSource } from '@halvek/shared/domain/contextEngine/briefing';
import type { ContextFact, ContextFactKind } from '@halvek/shared/domain/contextEngine/knowledge';
import { cutText } from '@halvek/shared/values';
import type { ContextLiveContext } from '../../state/contextFeed/live.ts';
import { stalePaths } from '../search/subjects.ts';
import type { ContextStoreRead } from '../store/contract.ts';
import {
  BOARD_PROTOCOL_TEXT,
  renderFactList,
  renderPriorArt,
  renderPriorProgress,
  renderRelatedFiles,
  renderTask,
  renderValidation,
  renderWhere,
} from './sections.ts';

const MAX_ITEMS_PER_LIST = 12;
const DOCS_EXCERPT_CHARS = 1200;

export const STALE_WARNING = 'Excluded a stale fact about';

const factSource = ({ id, sourceRef }: ContextFact): BriefingSource => ({ kind: 'fact', id, sourceRef });

export const gather = (store: ContextStoreRead, request: BriefingRequest, live: ContextLiveContext) => {
  const { workspaceId, missionId, task, handoffFromPaneId } = request;
  const ofTask = { workspaceId, missionId, paths: task.files, limit: MAX_ITEMS_PER_LIST };
  const pinned = [...new Set(request.pinnedFactIds)]
    .flatMap((id) => store.getFact(id) ?? [])
    .filter(({ invalidAt }) => invalidAt === null);
  const sources = pinned.map(factSource);
  const warnings: string[] = [];

  const dropStale = (facts: ContextFact[]) =>
    facts.filter((fact) => {
      if (stalePaths(fact).length === 0) return true;
      const paths = fact.files.map(({ path }) => path).join(', ');
      warnings.push(`${STALE_WARNING} ${paths}: "${fact.statement}" (the file changed since this was recorded).`);
      return false;
    });
  const factsFor = (kind: ContextFactKind) => {
    const found = store.findFacts({ ...ofTask, kind, pinnedFirst: true });
    const others = dropStale(found.filter(({ id }) => !request.pinnedFactIds.includes(id)));
    const facts = [...pinned.filter((fact) => fact.kind === kind), ...others].slice(0, MAX_ITEMS_PER_LIST);
    sources.push(...facts.filter((fact) => others.includes(fact)).map(factSource));
    return facts;
  };
  const conventions = factsFor('convention');
  const pitfalls = factsFor('pitfall');

  const episodes = store.listEpisodes(ofTask);
  for (const { id, cardId } of episodes) sources.push({ kind: 'episode', id, sourceRef: cardId && `card:${cardId}` });

  const neighbours = store.neighbours(workspaceId, task.files, MAX_ITEMS_PER_LIST);
  const collisions = live.livePanes
    .filter(({ paneId }) => paneId !== request.paneId)
    .flatMap(({ paneId, cardIds, filesTouched }) =>
      filesTouched.filter((path) => task.files.includes(path)).map((path) => ({ paneId, cardIds, path })),
    );

  const priorProgress = (paneId: string) => {
    // A pane that was closed has let go of its card.
    const card =
      live.cards.find(({ assigneePaneId }) => assigneePaneId === paneId) ??
      live.cards.find(({ id }) => id === request.cardId);
    const lastReport = card && store.getEpisodeByCard(missionId, card.id)?.lastReport;
    return renderPriorProgress(paneId, card ? cutText(card.docs, DOCS_EXCERPT_CHARS) : null, lastReport ?? null);
  };
  const column = (wanted: string) => live.boardColumns.find(({ role }) => role === wanted)?.title ?? null;

  const bodies: Record<BriefingSectionId, string> = {
    WHERE: renderWhere(live),
    TASK: renderTask(task),
    CONVENTIONS: renderFactList(conventions, '(no conventions on file for this task)'),
    PITFALLS: renderFactList(pitfalls, '(no known pitfalls on file for this task)'),
    PRIOR_ART: renderPriorArt(episodes),
    RELATED_FILES: renderRelatedFiles(neighbours, collisions, '(no related files found)'),
    VALIDATION: renderValidation(task.acceptance),
    BOARD_PROTOCOL: BOARD_PROTOCOL_TEXT(request.cardId ?? '(unassigned)', column('qa_wait'), column('done') ?? 'Done'),
    PRIOR_PROGRESS: handoffFromPaneId ? priorProgress(handoffFromPaneId) : '',
  };
  return { bodies, sources, warnings };
};
