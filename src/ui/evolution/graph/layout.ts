/** Where each version stands: from left to right by its generation, from bottom to top by its fitness. */
import type { EvolutionEvent } from '@halvek/shared/domain/evolution/candidate';
import { type AgentVersion, isOpen } from '@halvek/shared/domain/evolution/genome';
import { ancestry, lineageIds } from '../vocabulary/versions.ts';

export const PAD = { left: 44, right: 64, top: 30, bottom: 40 };
const FIRST_COLUMN = PAD.left + 28;
const COL_W = 96;
const NODE_R = 8;
const ACTIVE_R = 10;
/** Two nodes of a generation that are nearer than this are moved apart, by these steps. */
const COLLIDE = 18;
const SPREAD_Y = 14;
const SPREAD_X = 18;
const TICK = 10;

type Version = Pick<AgentVersion, 'id' | 'parentVersionId' | 'status' | 'createdAt'>;
type Point = { x: number; y: number };

export interface Arc {
  from: string;
  to: string;
}

export interface GraphNode extends Point {
  id: string;
  parentId: string | undefined;
  r: number;
  gen: number;
  lineage: boolean;
  active: boolean;
  /** Its own; without one it stands at that of its nearest ancestor. */
  fitness: number | null;
  status: AgentVersion['status'];
  /** Out of the way of a sibling. */
  moved: boolean;
}

export const rollbackArcs = (events: readonly EvolutionEvent[]): Arc[] =>
  events.flatMap(({ kind, versionId, data: { fromVersionId: from, toVersionId } }) => {
    const to = typeof toVersionId === 'string' ? toVersionId : versionId;
    return kind === 'rolled_back' && typeof from === 'string' && to && from !== to ? { from, to } : [];
  });

/** In whole tens, and at least twenty wide. */
export const fitnessWindow = (values: readonly number[]): { min: number; max: number } | null => {
  if (values.length === 0) return null;
  const low = Math.max(0, Math.floor((Math.min(...values) - 5) / TICK) * TICK);
  const high = Math.ceil((Math.max(...values) + 5) / TICK) * TICK;
  const max = Math.min(100, Math.max(high, low + 20));
  return { min: Math.min(low, max - 20), max };
};

export type EdgeKind = 'lineage' | 'rejected' | 'review' | 'inflight' | 'archived';

/** The parent of a version on the lineage is on it too. */
const edgeKind = ({ lineage, status }: GraphNode): EdgeKind => {
  if (lineage) return 'lineage';
  if (status === 'REJECTED' || status === 'ROLLED_BACK') return 'rejected';
  if (status === 'REVIEW') return 'review';
  return isOpen({ status }) ? 'inflight' : 'archived';
};

interface GraphInput {
  versions: readonly Version[];
  activeId: string;
  fitnessOf: (versionId: string) => number | null;
  rollbacks: readonly Arc[];
  height: number;
}

export type GraphLayout = ReturnType<typeof layoutEvolutionGraph>;

export const layoutEvolutionGraph = ({ versions, activeId, fitnessOf, rollbacks, height }: GraphInput) => {
  const [top, bottom] = [PAD.top, height - PAD.bottom];
  const range = fitnessWindow(versions.flatMap(({ id }) => fitnessOf(id) ?? []));
  const xOf = (gen: number) => FIRST_COLUMN + gen * COL_W;
  const yOf = (fitness: number | undefined) =>
    range && fitness !== undefined
      ? bottom - ((fitness - range.min) / (range.max - range.min)) * (bottom - top)
      : (top + bottom) / 2;

  const onLineage = lineageIds(versions, activeId);
  const wishes = versions.map(({ id, status, createdAt }) => {
    const chain = ancestry(versions, id);
    const y = yOf(chain.flatMap((one) => fitnessOf(one.id) ?? [])[0]);
    return { id, status, createdAt, parentId: chain[1]?.id, gen: chain.length - 1, lineage: onLineage.has(id), y };
  });
  const inTurn = wishes.toSorted((a, b) => +b.lineage - +a.lineage || a.createdAt - b.createdAt);

  const nodes = wishes.map((wish): GraphNode => {
    const { id, gen, y } = wish;
    // By where the others wanted to be: by where they went, the fourth and all later ones would share one point.
    const k = inTurn
      .slice(0, inTurn.indexOf(wish))
      .filter((one) => one.gen === gen && Math.abs(one.y - y) < COLLIDE).length;
    const step = SPREAD_Y * Math.ceil(k / 2) * (k % 2 === 1 ? 1 : -1);
    return {
      ...wish,
      x: xOf(gen) + SPREAD_X * Math.min(k, 2),
      y: Math.min(bottom, Math.max(top, y + step)),
      r: id === activeId ? ACTIVE_R : NODE_R,
      active: id === activeId,
      fitness: fitnessOf(id),
      moved: k > 0,
    };
  });
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const joined = (fromId: string | undefined, toId: string) => {
    const [from, to] = [byId.get(fromId ?? ''), byId.get(toId)];
    return from && to ? [{ from, to }] : [];
  };

  return {
    width: xOf(Math.max(0, ...nodes.map(({ gen }) => gen))) + 2 * SPREAD_X + PAD.right,
    bottom,
    yTicks: Array.from({ length: range ? (range.max - range.min) / TICK + 1 : 0 }, (_, index) => {
      const value = range!.min + index * TICK;
      return { value, y: yOf(value) };
    }),
    columns: Array.from(
      Map.groupBy(wishes, ({ gen }) => gen),
      ([gen, own]) => ({
        gen,
        x: xOf(gen),
        firstAt: Math.min(...own.map(({ createdAt }) => createdAt)),
      }),
    ),
    nodes,
    byId,
    edges: nodes
      .flatMap((node) => joined(node.parentId, node.id))
      .map((edge) => ({ ...edge, kind: edgeKind(edge.to) })),
    rollbacks: rollbacks.flatMap(({ from, to }) => joined(from, to)),
  };
};

/** Where the arrow keys lead. Children stand with the lineage first, then from top to bottom. */
export const graphNeighbours = ({ nodes, byId }: GraphLayout, id: string) => {
  const childrenOf = (parentId: string | undefined) => {
    const children = nodes.filter((node) => node.parentId === parentId);
    if (parentId !== undefined) children.sort((a, b) => +b.lineage - +a.lineage || a.y - b.y);
    return children.map((node) => node.id);
  };
  const parent = byId.get(id)?.parentId;
  const siblings = childrenOf(parent);
  const at = siblings.indexOf(id);
  return { parent, child: childrenOf(id)[0], previous: siblings[at - 1], next: siblings[at + 1] };
};

export const edgePath = (a: Point, b: Point): string =>
  `M${a.x} ${a.y}C${a.x + 40} ${a.y} ${b.x - 40} ${b.y} ${b.x} ${b.y}`;

export const rollbackPath = (from: Point, to: Point): string => {
  const apex = Math.max(Math.min(from.y, to.y) - 34, PAD.top - 22);
  return `M${from.x} ${from.y - 10}Q${(from.x + to.x) / 2} ${apex - 20} ${to.x} ${to.y - 12}`;
};
