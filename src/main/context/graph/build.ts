import type { ContextGraphFile, GraphEdge } from '../store/contract.ts';
import { collectCochangeEdges } from './cochange.ts';
import { entriesOf, type Git, parseTree, revParse } from './gitPaths.ts';
import { collectImportEdges, languageFor } from './imports.ts';

interface FileGraph {
  /** null also when git has not told all of that commit, so that the next start tries again. */
  head: string | null;
  files: ContextGraphFile[];
  edges: GraphEdge[];
}

/** Fails only when it is aborted: what git or a file does not give is missing. */
export const buildFileGraph = async (workspacePath: string, git: Git, signal?: AbortSignal): Promise<FileGraph> => {
  const head = await revParse('HEAD', workspacePath, git);
  const listed = await git(['ls-files', '-z'], workspacePath, signal);
  const known = new Set(entriesOf(listed));
  const tree = known.size > 0 ? await git(['ls-tree', '-r', '-l', '-z', 'HEAD'], workspacePath, signal) : '';
  const committed = parseTree(tree);
  const [imports, cochanges] = await Promise.all([
    collectImportEdges(workspacePath, known, signal),
    collectCochangeEdges(workspacePath, known, git, signal),
  ]);
  return {
    head: listed === null || tree === null ? null : head,
    files: Array.from(known, (path) => {
      const { size = 0, hash = null } = committed.get(path) ?? {};
      return { path, size, language: languageFor(path), blobHash: hash };
    }),
    edges: imports.concat(cochanges),
  };
};
