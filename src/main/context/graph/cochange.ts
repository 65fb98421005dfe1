/** Which files change together. */
import { setImmediate as yieldToLoop } from 'node:timers/promises';
import type { GraphEdge } from '../store/contract.ts';
import { entriesOf, type Git } from './gitPaths.ts';

const COCHANGE_COMMIT_LIMIT = 500;
/** A larger commit is a move or a reformatting, and says nothing about its pairs. */
const COCHANGE_MAX_FILES_PER_COMMIT = 50;

/** Only between files that still exist. */
export const collectCochangeEdges = async (
  workspacePath: string,
  known: ReadonlySet<string>,
  git: Git,
  signal?: AbortSignal,
): Promise<GraphEdge[]> => {
  // Each commit begins with a slash, as no path does.
  const options = ['-z', '--relative', '--name-only', '--pretty=format:/'];
  const log = await git(['log', `-${COCHANGE_COMMIT_LIMIT}`, ...options], workspacePath, signal);
  const edges: GraphEdge[] = [];
  const edgesFrom = new Map<string, Map<string, GraphEdge>>();
  for (const commit of `\0${log ?? ''}`.split(/\0\/\n?/)) {
    const changed = entriesOf(commit);
    if (changed.length > COCHANGE_MAX_FILES_PER_COMMIT) continue;
    const paths = changed.filter((path) => known.has(path));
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
