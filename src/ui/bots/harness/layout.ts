/** Where things stand in the mind map and on the growth line. */
import {
  BOT_HARNESS_FACT_KINDS,
  type BotHarnessFact,
  type BotHarnessFactKind,
  type BotHarnessRun,
} from '@halvek/shared/domain/bot/harness';
import { shorten } from '../../kit/shorten.ts';

export const KIND_COLOR: Record<BotHarnessFactKind, string> = {
  insight: 'var(--accent)',
  procedure: 'var(--color-agent-codex)',
  pitfall: 'var(--color-warn)',
  preference: 'var(--color-agent-gemini)',
  data: 'var(--color-muted)',
};

export const LEAF_H = 24;
export const ROOT_R = 32;
const LEAF_STEP = 30;
const MAP_PAD = 24;
const CHAR_W = 6.7; // an estimate, so that no text is measured
const KIND_GAP = 30;
const BRANCH_X = ROOT_R + 96;
const LEAF_EDGE = BRANCH_X + 34;

export const orderFacts = (facts: readonly BotHarnessFact[]): BotHarnessFact[] =>
  facts.toSorted(
    (a, b) =>
      Number(b.pinned) - Number(a.pinned) ||
      b.confirmations - a.confirmations ||
      b.updatedAt.localeCompare(a.updatedAt) ||
      a.id.localeCompare(b.id),
  );

/** Each kind goes to the side that is shorter so far. The coordinates count from the root, in the middle. */
export const layoutHarnessMap = (facts: readonly BotHarnessFact[], frameWidth: number) => {
  const width = Math.max(frameWidth, 360);
  const filled = { 1: 0, [-1]: 0 };
  const blocks = BOT_HARNESS_FACT_KINDS.flatMap((kind) => {
    const own = orderFacts(facts.filter((fact) => fact.kind === kind));
    if (own.length === 0) return [];
    const side = filled[1] <= filled[-1] ? 1 : -1;
    const top = filled[side];
    filled[side] += own.length * LEAF_STEP + KIND_GAP;
    return [{ kind, own, side, top } as const];
  });
  const height = Math.max(filled[1], filled[-1], 2 * ROOT_R + 40) + 2 * MAP_PAD;
  const w = Math.min(640, Math.max(110, width / 2 - LEAF_EDGE - MAP_PAD));
  const maxChars = Math.max(8, Math.floor((w - 34) / CHAR_W));
  const kinds = blocks.map(({ kind, own, side, top }) => {
    const first = top - filled[side] / 2;
    const leaves = own.map((fact, index) => ({
      fact,
      x: side === 1 ? LEAF_EDGE : -LEAF_EDGE - w,
      y: first + (index + 0.5) * LEAF_STEP,
      w,
      label: shorten(fact.text, maxChars),
      intensity: Math.min(1, fact.confirmations / 5),
    }));
    const r = 13 + Math.min(9, 2 * Math.sqrt(own.length));
    return { kind, side, x: side * BRANCH_X, y: first + (own.length * LEAF_STEP) / 2, r, leaves };
  });
  return { width, height, kinds };
};
export type Branch = ReturnType<typeof layoutHarnessMap>['kinds'][number];

/** What the runs added and removed, summed up after each of them. */
export const timelineSeries = (runs: readonly Pick<BotHarnessRun, 'added' | 'removed'>[]): number[] => {
  let total = 0;
  return runs.map(({ added, removed }) => (total = Math.max(0, total + added - removed)));
};

export const sparklinePoints = (totals: readonly number[], width: number, height: number): [number, number][] => {
  const max = Math.max(1, ...totals);
  return totals.map((total, index) => [
    totals.length > 1 ? (index * width) / (totals.length - 1) : width / 2,
    height - 3 - (total / max) * (height - 6),
  ]);
};
