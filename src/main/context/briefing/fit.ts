/** Packs the sections into the budget: each is cut to its share, then they are trimmed in turn, and at last the whole. */
import {
  type Briefing,
  type BriefingRequest,
  BriefingSectionId,
  charsPerToken,
  estimateTokens,
} from '@halvek/shared/domain/contextEngine/briefing';
import { allocate, clampBudget, lendUnused, truncateList, truncateToChars } from './budget.ts';
import { IMAGES_HEADER, INTRO_TEMPLATE, paragraphs, SECTION_HEADERS } from './sections.ts';

const SECTION_ORDER = BriefingSectionId.options;
const FIXED_SECTIONS = ['WHERE', 'BOARD_PROTOCOL'] as const;
const CONTENT_SECTIONS = ['TASK', 'CONVENTIONS', 'PITFALLS', 'PRIOR_ART', 'RELATED_FILES', 'VALIDATION'] as const;
const TRIM_ORDER = [
  'PITFALLS',
  'CONVENTIONS',
  'PRIOR_ART',
  'RELATED_FILES',
  'VALIDATION',
  'PRIOR_PROGRESS',
  'TASK',
] as const;
const LISTS: readonly BriefingSectionId[] = ['CONVENTIONS', 'PITFALLS', 'PRIOR_ART', 'RELATED_FILES'];
const truncate = (id: BriefingSectionId, body: string, maxChars: number) =>
  (LISTS.includes(id) ? truncateList : truncateToChars)(body, maxChars);
const MAX_TRIMS = 4 * TRIM_ORDER.length;
const HARD_CAP = 1.1;

export const NO_DATA = 'no data found';

const itemCount = (body: string) => body.split('\n').filter((line) => line.trimStart().startsWith('-')).length || 1;

export const fit = (
  request: BriefingRequest,
  bodies: Record<BriefingSectionId, string>,
  { images, date }: { images: string | undefined; date: string },
): Pick<Briefing, 'text' | 'tokensEstimate' | 'sections' | 'omitted' | 'warnings'> => {
  const budget = clampBudget(request.budgetTokens);
  const ratio = charsPerToken(request.adapter);
  const tokensOf = (text: string) => estimateTokens(text, request.adapter);
  const imagesBlock = images?.trim() && `${IMAGES_HEADER}\n${images.trim()}`;
  const excluded = new Set(request.exclude);
  const omitted: Briefing['omitted'] = [...excluded].map((sectionId) => ({ sectionId, reason: 'excluded by request' }));
  const warnings: string[] = [];
  const warnOfCut = (id: BriefingSectionId) =>
    warnings.push(`${SECTION_HEADERS[id]} was truncated to fit the token budget.`);

  const kept = new Map<BriefingSectionId, string>(FIXED_SECTIONS.map((id) => [id, bodies[id]]));
  const keptInOrder = () => SECTION_ORDER.flatMap((id) => (kept.has(id) ? [{ id, body: kept.get(id)! }] : []));
  const layOut = () =>
    paragraphs(
      ...keptInOrder().flatMap(({ id, body }) => [
        id === 'BOARD_PROTOCOL' && imagesBlock,
        `${SECTION_HEADERS[id]}\n${body}`,
      ]),
    );

  const active = [...CONTENT_SECTIONS, ...(request.handoffFromPaneId ? (['PRIOR_PROGRESS'] as const) : [])].filter(
    (id) => !excluded.has(id),
  );
  const skeleton = paragraphs(layOut(), ...active.map((id) => SECTION_HEADERS[id]));
  const pool = budget - tokensOf(skeleton) - tokensOf(INTRO_TEMPLATE(0, date));
  const shares = lendUnused(allocate(pool, active), (id) => tokensOf(bodies[id]));
  for (const id of active) {
    const tokens = shares.get(id)!;
    const maxChars = Math.floor(tokens * ratio);
    const { text, truncated } = truncate(id, bodies[id], maxChars);
    if (text.trim()) {
      kept.set(id, text);
      if (truncated) warnOfCut(id);
    } else if (request.include?.includes(id) && bodies[id].trim()) kept.set(id, bodies[id]);
    else omitted.push({ sectionId: id, reason: maxChars === 0 ? 'no budget left for this section' : NO_DATA });
  }

  const compose = () => {
    const body = layOut();
    return paragraphs(INTRO_TEMPLATE(tokensOf(body), date), body);
  };
  let text = compose();
  for (let trims = 0; trims < MAX_TRIMS && tokensOf(text) > budget; trims++) {
    const id = TRIM_ORDER.find((one) => kept.has(one));
    if (!id) break;
    const body = kept.get(id)!;
    const overshoot = Math.ceil((tokensOf(text) - budget) * ratio) + 8;
    const shorter = truncate(id, body, body.length - overshoot).text;
    if (id !== 'TASK') warnOfCut(id);
    if (shorter.trim()) kept.set(id, shorter);
    else {
      kept.delete(id);
      omitted.push({ sectionId: id, reason: 'trimmed to fit the token budget' });
    }
    text = compose();
  }

  const cap = Math.floor(budget * HARD_CAP);
  if (tokensOf(text) > cap) {
    text = truncateToChars(text, Math.floor((cap - 1) * ratio)).text;
    warnings.push('The briefing text was hard-capped at 1.1× the token budget.');
  }
  const sections = keptInOrder().map(({ id, body }) => ({ id, tokens: tokensOf(body), itemCount: itemCount(body) }));
  return { text, tokensEstimate: tokensOf(text), sections, omitted, warnings };
};
