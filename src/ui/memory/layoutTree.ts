/** Where everything of the tree stands, in pixels from its centre. Labels are cut by a fixed width, never measured. */
import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { shorten } from '../kit/shorten.ts';
import { colorOf, factCount, type Tier, tierItems, TIERS } from './tree.ts';

export const ROOT_R = 34;
export const LEAF_H = 24;
const LEAF_STEP = 30;
const DIVIDER_H = 22;
const PAD = 28;
const CHAR_W = 6.7;

export interface PlacedSection {
  name: string;
  count: number;
  archivedCount: number;
  x: number;
  y: number;
  r: number;
  /** Where its facts go: 1 to the right, -1 to the left. */
  side: number;
  color: string;
}

/** `x` is the left edge, `y` the middle. */
export interface Divider {
  tier: Tier;
  x: number;
  y: number;
  w: number;
}

export interface Leaf extends Divider {
  index: number;
  row: number;
  label: string;
  full: string;
}

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value));

export const layoutTree = (tree: ProjectMemoryTree, width: number, height: number, expanded: string | null) => {
  const sections = tree.sections.map((section, place): PlacedSection => {
    const angle = -Math.PI / 2 + (place * 2 * Math.PI) / tree.sections.length;
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    const count = factCount({ sections: [section] });
    return {
      name: section.name,
      count,
      archivedCount: section.archived.length,
      x: clamp(width * 0.22, 120, 210) * cos,
      y: clamp(height * 0.3, 90, 140) * sin,
      r: 14 + Math.min(10, 2.2 * Math.sqrt(count)),
      side: Math.abs(cos) < 1e-6 ? -Math.sign(sin) : Math.sign(cos),
      color: colorOf(section.name),
    };
  });

  const place = tree.sections.findIndex(({ name }) => name === expanded);
  const [open, section] = [sections[place] ?? null, tree.sections[place]];
  const groups = TIERS.map((tier) => ({ tier, facts: section ? tierItems(section, tier) : [] })).filter(
    ({ facts }) => facts.length > 0,
  );
  const hasDividers = Boolean(open?.archivedCount);
  const total = LEAF_STEP * (open?.count ?? 0) + (hasDividers ? DIVIDER_H * groups.length : 0);
  const svgH = Math.max(height, total + 2 * PAD + 2 * ROOT_R);
  const leafSide = open?.side ?? 1;
  const cx = width * (open ? (leafSide > 0 ? 0.36 : 0.64) : 0.5);
  const cy = svgH / 2;

  const leaves: Leaf[] = [];
  const dividers: Divider[] = [];
  if (open) {
    const edgeX = open.x + leafSide * 110;
    const w = clamp((leafSide > 0 ? width - cx - edgeX : cx + edgeX) - PAD, 120, 260);
    const x = leafSide > 0 ? edgeX : edgeX - w;
    const maxChars = Math.floor((w - 22) / CHAR_W);
    let cursor = clamp(open.y - total / 2, PAD - cy - 3, svgH - PAD - cy - total);
    for (const { tier, facts } of groups) {
      if (hasDividers) {
        dividers.push({ tier, x, y: cursor + DIVIDER_H / 2, w });
        cursor += DIVIDER_H;
      }
      for (const [index, full] of facts.entries()) {
        leaves.push({
          tier,
          index,
          row: leaves.length,
          x,
          y: cursor + LEAF_STEP / 2,
          w,
          label: shorten(full, maxChars),
          full,
        });
        cursor += LEAF_STEP;
      }
    }
  }
  return { cx, cy, svgH, sections, leaves, dividers, leafSide, open };
};
