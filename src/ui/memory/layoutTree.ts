/** Where everything of the tree stands, in pixels from its centre. Texts are cut by a fixed width, never measured. */
import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { shorten } from '../kit/shorten.ts';
import { colorOf, factCount, type Tier, tierItems, TIERS } from './tree.ts';

export const ROOT_R = 34;
export const LEAF_H = 24;
const LEAF_STEP = 30;
const DIVIDER_H = 22;
const PAD = 28;
const MIN_LEAF_W = 120;
const CHAR_W = 6.7;
/** Upper case of 10 px; the root's name, of 12 px, is as wide. */
const CAPTION_CHAR_W = 7;
/** Where the tree stands when the facts are to its right, as a part of the width. */
const ASIDE = 0.36;

export interface PlacedSection {
  name: string;
  label: string;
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

/** The space of a section's disc and of its label: the middle, and half of the width and height. */
const boxesOf = ({ x, y, r, label }: PlacedSection) => [
  { x, y, w: r, h: r },
  { x, y: y < -1 ? y - r - 14 : y + r + 12, w: (label.length * CAPTION_CHAR_W) / 2, h: 7 },
];
type Box = ReturnType<typeof boxesOf>[number];
const isBeside = (a: Pick<Box, 'y' | 'h'>, b: Pick<Box, 'y' | 'h'>) => Math.abs(a.y - b.y) < a.h + b.h;
const areTouching = (a: Box, b: Box) => isBeside(a, b) && Math.abs(a.x - b.x) < a.w + b.w;

const placeSections = (
  { sections }: ProjectMemoryTree,
  width: number,
  height: number,
  labelOf: (section: string) => string,
): PlacedSection[] => {
  const [rx, ry] = [clamp(width * 0.22, 120, 210), clamp(height * 0.3, 90, 140)];
  const cut = (section: string, room: number) =>
    shorten(labelOf(section), Math.max(6, Math.floor((2 * room) / CAPTION_CHAR_W)));
  /** From the middle of a label to the edge of the canvas, also when the tree stands aside. */
  const roomAt = (x: number) => width * ASIDE - Math.abs(x) - 4;

  const placed = sections.map((section, place): PlacedSection => {
    const angle = -Math.PI / 2 + (place * 2 * Math.PI) / sections.length;
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    const count = factCount({ sections: [section] });
    const x = rx * cos;
    return {
      name: section.name,
      label: cut(section.name, roomAt(x)),
      count,
      archivedCount: section.archived.length,
      x,
      y: ry * sin,
      r: 14 + Math.min(10, 2.2 * Math.sqrt(count)),
      side: Math.abs(cos) < 1e-6 ? -Math.sign(sin) : Math.sign(cos),
      color: colorOf(section.name),
    };
  });
  const boxes = placed.map(boxesOf);
  const isCrowded = boxes.some((own, place) =>
    boxes.slice(place + 1).some((others) => own.some((box) => others.some((other) => areTouching(box, other)))),
  );
  if (!isCrowded) return placed;

  // The ellipse grows upwards and downwards, until each section has a row of its own on its side.
  const row = Math.max(...placed.map(({ r }, place) => r + placed.at(place - 1)!.r)) + 20;
  const tall = Math.max(ry, (row * placed.length) / 4);
  return placed.map((section, place) => {
    const rise = 1 - 2 * Math.abs((2 * place) / placed.length - 1);
    const x = section.side * rx * Math.sqrt(1 - rise ** 2);
    const room = Math.min(roomAt(x), Math.abs(x) || Infinity); // the other side has a label in the same row
    return { ...section, x, y: tall * rise, label: cut(section.name, room) };
  });
};

export const layoutTree = (
  tree: ProjectMemoryTree,
  width: number,
  height: number,
  expanded: string | null,
  labelOf = (section: string) => section,
) => {
  const sections = placeSections(tree, width, height, labelOf);
  const boxes = sections.flatMap(boxesOf);

  const place = tree.sections.findIndex(({ name }) => name === expanded);
  const [open, section] = [sections[place] ?? null, tree.sections[place]];
  const groups = TIERS.map((tier) => ({ tier, facts: section ? tierItems(section, tier) : [] })).filter(
    ({ facts }) => facts.length > 0,
  );
  const hasDividers = Boolean(open?.archivedCount);
  const total = LEAF_STEP * (open?.count ?? 0) + (hasDividers ? DIVIDER_H * groups.length : 0);
  const reach = Math.max(...boxes.map(({ y, h }) => Math.abs(y) + h));
  const treeH = Math.max(height, 2 * (reach + 8));
  const svgH = Math.max(treeH, total + 2 * PAD + 2 * ROOT_R);
  const leafSide = open?.side ?? 1;
  const cx = width * (open ? (leafSide > 0 ? ASIDE : 1 - ASIDE) : 0.5);
  const cy = svgH / 2;

  const leaves: Leaf[] = [];
  const dividers: Divider[] = [];
  if (open) {
    let cursor = clamp(open.y - total / 2, PAD - cy - 3, svgH - PAD - cy - total);
    const column = { y: cursor + total / 2, h: total / 2 };
    const room = (leafSide > 0 ? width - cx : cx) - PAD;
    const start = Math.max(
      Math.min(leafSide * open.x + 110, room - MIN_LEAF_W), // nearer to the section where the canvas would end too soon
      ...boxes.filter((box) => isBeside(box, column)).map(({ x, w }) => leafSide * x + w + 12), // covering none
    );
    const w = clamp(room - start, MIN_LEAF_W, 260);
    const edgeX = leafSide * start;
    const x = leafSide > 0 ? edgeX : edgeX - w;
    const maxChars = Math.floor((w - 22) / CHAR_W);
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
  const besideName = boxes.filter((box) => isBeside(box, { y: ROOT_R + 12, h: 8 }));
  const rootChars = Math.min(28, ...besideName.map(({ x, w }) => Math.floor((2 * (Math.abs(x) - w)) / CAPTION_CHAR_W)));
  /** Where the tree begins; the facts of a long section reach above it. */
  const treeTop = (svgH - treeH) / 2;
  return { cx, cy, svgH, treeTop, sections, leaves, dividers, leafSide, open, rootChars };
};
