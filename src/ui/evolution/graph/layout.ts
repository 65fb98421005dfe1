/**
 * Where each version stands: from left to right by its generation, from bottom to top by its fitness. One without a
 * fitness stands below the axis.
 */
import type { EvolutionEvent } from '@halvek/shared/domain/evolution/candidate';
import { type AgentVersion, isOpen } from '@halvek/shared/domain/evolution/genome';
import { ancestry, lineageIds } from '../vocabulary/versions.ts';

export const PAD = { left: 44, right: 64, top: 30, bottom: 40 };
const FIRST_COLUMN = PAD.left + 28;
const COL_W = 96;
const NODE_R = 8;
const ACTIVE_R = 10;
/** Room for a node with its labels: one that would cover another's moves on to the right, never up or down. */
const ROOM_X = 58;
const ROOM_Y = 38;
/** The row below the axis. */
const ROW_H = 40;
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
  fitness: number | null;
  status: AgentVersion['status'];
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

/** How far to the right of its column each version of one generation stands. */
const spread = (wishes: readonly { id: string; y: number }[]): Map<string, Point> => {
  const spots = new Map<string, Point>();
  for (const { id, y } of wishes) {
    const row = spots.values().filter((other) => Math.abs(other.y - y) < ROOM_Y);
    const taken = new Set(row.map(({ x }) => x));
    let x = 0;
    while (taken.has(x)) x += ROOM_X;
    spots.set(id, { x, y });
  }
  return spots;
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
  const range = fitnessWindow(versions.flatMap(({ id }) => fitnessOf(id) ?? []));
  const foot = height - PAD.bottom;
  const hasRow = range !== null && versions.some(({ id }) => fitnessOf(id) === null);
  const [top, bottom] = [PAD.top, hasRow ? foot - ROW_H : foot];
  const yOf = (fitness: number | null) => {
    if (!range) return (top + bottom) / 2;
    if (fitness === null) return foot - 12;
    return bottom - ((fitness - range.min) / (range.max - range.min)) * (bottom - top);
  };

  const onLineage = lineageIds(versions, activeId);
  const wishes = versions.map(({ id, status, createdAt }) => {
    const chain = ancestry(versions, id);
    const [gen, y] = [chain.length - 1, yOf(fitnessOf(id))];
    return { id, status, createdAt, parentId: chain[1]?.id, gen, lineage: onLineage.has(id), y };
  });

  const inTurn = wishes.toSorted((a, b) => +b.lineage - +a.lineage || a.createdAt - b.createdAt);
  const generations = Map.groupBy(inTurn, ({ gen }) => gen);
  const spots = new Map([...generations.values()].flatMap((own) => [...spread(own)]));
  const widthOf = (gen: number) => Math.max(0, ...(generations.get(gen) ?? []).map(({ id }) => spots.get(id)!.x));
  /** Crowded siblings push the later generations on. */
  const xOf = (gen: number): number => (gen === 0 ? FIRST_COLUMN : xOf(gen - 1) + widthOf(gen - 1) + COL_W);

  const nodes = wishes.map((wish): GraphNode => {
    const { id, gen } = wish;
    const { x, y } = spots.get(id)!;
    return {
      ...wish,
      x: xOf(gen) + x,
      y,
      r: id === activeId ? ACTIVE_R : NODE_R,
      active: id === activeId,
      fitness: fitnessOf(id),
    };
  });
  const lastGen = Math.max(0, ...generations.keys());
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const joined = (fromId: string | undefined, toId: string) => {
    const [from, to] = [byId.get(fromId ?? ''), byId.get(toId)];
    return from && to ? [{ from, to }] : [];
  };

  return {
    width: xOf(lastGen) + widthOf(lastGen) + PAD.right,
    /** Of the plot, and of all above the columns' names. */
    bottom,
    foot,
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
