/** What the store and the live mission know for a task, as the whole text of each section. */
import { gateOf } from '@halvek/shared/domain/boardGate';
import type { BriefingRequest, BriefingSectionId, BriefingSource } from '@halvek/shared/domain/contextEngine/briefing';
import type { ContextEpisode, ContextFact } from '@halvek/shared/domain/contextEngine/knowledge';
import { cutText } from '@halvek/shared/values';
import { dropFolder } from '../../state/board/evidence.ts';
import type { ContextLiveContext } from '../../state/contextFeed/live.ts';
import { type ContextStoreRead, GONE } from '../store/contract.ts';
import { type Concern, concernOf } from './concern.ts';
import { type FactSection, factsFor } from './facts.ts';
import {
  boardProtocol,
  renderFactList,
  renderPriorArt,
  renderPriorProgress,
  renderRelatedFiles,
  renderTask,
  renderValidation,
  renderWhere,
} from './sections.ts';

const MAX_ITEMS_PER_LIST = 12;
/** The first ones are the nearest; the others mostly mislead. */
const MAX_LIKELY_FILES = 4;
/** What programs write changes with everything else, and tells nobody anything. */
const NO_SOURCE = new RegExp(
  [
    String.raw`(^|/)([^/]*[.-]lock(b|file|\.json|\.ya?ml)?|npm-shrinkwrap\.json|go\.sum)$`,
    String.raw`\.(min\.\w+|map|snap|g\.dart|pb\.go|gen(erated)?\.\w+)$`,
    String.raw`_pb2\.py$`,
    '(^|/)(dist|node_modules|generated|__generated__)/',
  ].join('|'),
);
/** The strongest ones, of which those are left out. */
const MOST_LOOKED_AT = 100;
const DOCS_EXCERPT_CHARS = 1200;

const FACTS = {
  CONVENTIONS: { kinds: ['convention', 'decision', 'command'], section: 'Conventions' },
  PITFALLS: { kinds: ['pitfall'], section: 'Pitfalls' },
  PRIOR_ART: { kinds: ['file_note'] },
} satisfies Partial<Record<BriefingSectionId, FactSection>>;

const factSource = ({ id, sourceRef }: ContextFact): BriefingSource => ({ kind: 'fact', id, sourceRef });

/** The cards that have ended and touched the task's files, and those that are like it; the most alike first. */
const priorArt = (store: ContextStoreRead, { workspaceId, missionId, cardId }: BriefingRequest, concern: Concern) => {
  const onFiles =
    concern.named.length > 0
      ? store.listEpisodes({ workspaceId, endedCards: true, paths: concern.named, limit: MAX_ITEMS_PER_LIST })
      : [];
  const others = onFiles.filter((card) => card.missionId !== missionId || card.cardId !== cardId);
  const found = new Map<string, ContextEpisode>();
  for (const card of [...concern.cards.map((one) => one.card), ...others]) found.set(card.id, card);
  return [...found.values()].slice(0, MAX_ITEMS_PER_LIST);
};

export const gather = (store: ContextStoreRead, request: BriefingRequest, live: ContextLiveContext) => {
  const { workspaceId, missionId, task, handoffFromPaneId } = request;
  const concern = concernOf(store, request);
  const { named, likely } = concern;
  const pinned = [...new Set(request.pinnedFactIds)]
    .flatMap((id) => store.getFact(id) ?? [])
    .filter(({ invalidAt }) => invalidAt === null);
  const sources = pinned.map(factSource);

  const factsOf = (section: keyof typeof FACTS) => {
    const found = factsFor(store, { workspaceId, missionId }, concern, FACTS[section]);
    const others = found.filter(({ id }) => !request.pinnedFactIds.includes(id)).slice(0, MAX_ITEMS_PER_LIST);
    const own = pinned.filter(({ kind }) => (FACTS[section].kinds as string[]).includes(kind));
    const facts = [...own, ...others].slice(0, MAX_ITEMS_PER_LIST);
    sources.push(...facts.filter((fact) => others.includes(fact)).map(factSource));
    return facts;
  };
  const conventions = factsOf('CONVENTIONS');
  const pitfalls = factsOf('PITFALLS');
  const fileNotes = factsOf('PRIOR_ART');
  const remembered = [...conventions, ...pitfalls].flatMap(({ files }) => files.map(({ path }) => path));
  const hashes = [...store.fileHashes(workspaceId, remembered)];
  const gone = new Set(hashes.flatMap(([path, hash]) => (hash === GONE ? [path] : [])));

  const episodes = priorArt(store, request, concern);
  for (const { id, cardId } of episodes) sources.push({ kind: 'episode', id, sourceRef: cardId && `card:${cardId}` });

  const neighbours = store
    .neighbours(workspaceId, named, MOST_LOOKED_AT)
    .filter(({ path }) => !likely.has(path) && !NO_SOURCE.test(path))
    .slice(0, MAX_ITEMS_PER_LIST);
  const collisions = live.livePanes
    .filter(({ paneId }) => paneId !== request.paneId)
    .flatMap(({ paneId, cardIds, filesTouched }) =>
      filesTouched.filter((path) => named.includes(path)).map((path) => ({ paneId, cardIds, path })),
    );

  const priorProgress = (paneId: string) => {
    // A pane that was closed has let go of its card.
    const card =
      live.cards.find(({ assigneePaneId }) => assigneePaneId === paneId) ??
      live.cards.find(({ id }) => id === request.cardId);
    const lastReport = card && store.getEpisodeByCard(missionId, card.id)?.lastReport;
    return renderPriorProgress(paneId, card ? cutText(card.docs, DOCS_EXCERPT_CHARS) : null, lastReport ?? null);
  };
  const pane = live.livePanes.find(({ paneId }) => paneId === request.paneId);
  const cardId = request.cardId ?? '(unassigned)';
  const evidence = pane && request.cardId ? dropFolder(pane.label, request.cardId) : '.evu/evidence';

  const bodies: Record<BriefingSectionId, string> = {
    WHERE: renderWhere(live),
    TASK: renderTask(task),
    CONVENTIONS: renderFactList(conventions, gone, '(no conventions on file for this task)'),
    PITFALLS: renderFactList(pitfalls, gone, '(no known pitfalls on file for this task)'),
    PRIOR_ART: renderPriorArt(episodes, fileNotes),
    RELATED_FILES: renderRelatedFiles(
      { likely: [...likely.keys()].slice(0, MAX_LIKELY_FILES), neighbours, collisions },
      '(no related files found)',
    ),
    VALIDATION: renderValidation(task.acceptance),
    BOARD_PROTOCOL: boardProtocol({ cardId, gate: gateOf(pane?.agentId), evidence }, live),
    PRIOR_PROGRESS: handoffFromPaneId ? priorProgress(handoffFromPaneId) : '',
  };
  return { bodies, sources };
};
