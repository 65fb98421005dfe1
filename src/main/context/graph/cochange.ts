/** Which files change together. */
import { setImmediate as yieldToLoop } from 'node:timers/promises';
import type { GraphEdge } from '../store/contract.ts';
import type { History } from './history.ts';

/** A larger commit is a move or a reformatting, and says nothing about its pairs. */
const COCHANGE_MAX_FILES_PER_COMMIT = 50;

/** Only between files that still exist. */
export const collectCochangeEdges = async (
  history: History,
  known: ReadonlySet<string>,
  signal?: AbortSignal,
): Promise<GraphEdge[]> => {
  const edges: GraphEdge[] = [];
  const edgesFrom = new Map<string, Map<string, GraphEdge>>();
  for (const changed of history) {
    if (changed.length > COCHANGE_MAX_FILES_PER_COMMIT) continue;
    const paths = changed.map(({ path }) => path).filter((path) => known.has(path));
    for (const src of paths) {
      const ofSrc = edgesFrom.get(src) ?? new Map<string, GraphEdge>();
      edgesFrom.set(src, ofSrc);
      for (const dst of paths) {
        const counted = ofSrc.get(dst);
        if (counted) counted.weight++;
        else if (dst !== src) {
          edges.push({ src, dst, kind: 'cochange', weight: 1 });
          ofSrc.set(dst, edges.at(-1)!);
        }
      }
    }
    await yieldToLoop();
    signal?.throwIfAborted();
  }
  return edges;
};
