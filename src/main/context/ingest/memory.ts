/** The project's memory file and the agents' notes, as blocks and facts. */
import { CONTEXT_BLOCK_LIMITS, type ContextBlockLabel } from '@halvek/shared/domain/contextEngine/knowledge';
import type { ProjectMemorySection } from '@halvek/shared/domain/projectMemory';
import { cutText } from '@halvek/shared/values';
import { blobHashes, UNCOMMITTED } from '../graph/gitPaths.ts';
import { newFact } from '../records.ts';
import { type Hooks, type Ingestion, MAX_STATEMENT, MAX_SUBJECT, replaceFact } from './ingestion.ts';
import { extractPathsFromText } from './paths.ts';

const BLOCK_LABEL_BY_SECTION: Record<string, ContextBlockLabel> = {
  Stack: 'project:stack',
  Architecture: 'project:architecture',
  Conventions: 'project:conventions',
  Decisions: 'project:decisions',
  Pitfalls: 'project:pitfalls',
  Glossary: 'project:glossary',
};

const blockValue = ({ items, archived }: ProjectMemorySection) => {
  const bullets = (lines: string[]) => lines.map((line) => `- ${line}`);
  return [...bullets(items), ...(archived.length > 0 ? ['### Archived', ...bullets(archived)] : [])].join('\n');
};

export const memoryHooks = (ingestion: Ingestion): Hooks<'onProjectMemoryChanged' | 'onMemorySet'> => {
  const { store, git, queue } = ingestion;

  const mirrorBlocks = (workspaceId: string, sections: ProjectMemorySection[]) => {
    for (const [name, label] of Object.entries(BLOCK_LABEL_BY_SECTION)) {
      const section = sections.find((one) => one.name === name);
      if (!section && !store.getBlock(workspaceId, null, label)) continue;
      store.upsertBlock({
        workspaceId,
        missionId: null,
        label,
        description: `Mirrored from PROJECT.md § ${name} (read-only — edit via project_memory_* tools).`,
        value: section ? blockValue(section) : '',
        limit: CONTEXT_BLOCK_LIMITS[label],
        readOnly: true,
        source: 'project_md',
      });
    }
  };

  /** An item is known by its section and its place in it. */
  const mirrorItems = async (
    workspaceId: string,
    workspacePath: string,
    sections: ProjectMemorySection[],
    at: number,
  ) => {
    const items = sections.flatMap(({ name, items: recent, archived }) =>
      [...recent, ...archived].flatMap((text, place) =>
        text ? [{ name, text, subject: `${name}:${place}`, statement: cutText(text, MAX_STATEMENT) }] : [],
      ),
    );
    const stored = store.findFacts({ workspaceId, kind: 'memory_item', limit: 5000 });
    const bySubject = new Map(stored.map((fact) => [fact.subject, fact]));
    const changed = items.filter(({ subject, statement }) => bySubject.get(subject)?.statement !== statement);
    const paths = [...new Set(changed.flatMap(({ text }) => extractPathsFromText(text)))];
    const hashes = await blobHashes(workspacePath, paths, git);

    for (const { name, text, subject, statement } of changed) {
      const files = extractPathsFromText(text).map((path) => ({ path, blobHash: hashes.get(path) ?? null }));
      const item = { workspaceId, subject, statement, files, sourceRef: `memory:${name}`, validFrom: at };
      replaceFact(store, bySubject.get(subject), newFact({ ...item, kind: 'memory_item', source: 'project_md' }));
    }
    const subjects = new Set(items.map(({ subject }) => subject));
    for (const { id, subject } of stored) if (!subjects.has(subject)) store.updateFact(id, { invalidAt: at });

    // Against a graph older than the file's last commit, the new fact would be stale at once.
    const inGraph = store.fileHashes(workspaceId, paths);
    if ([...hashes].some(([path, hash]) => hash && !hash.startsWith(UNCOMMITTED) && hash !== inGraph.get(path))) {
      ingestion.queueGraph(workspaceId, workspacePath);
    }
  };

  return {
    onProjectMemoryChanged({ workspaceId, workspacePath, tree, at }) {
      const sections = structuredClone(tree.sections.filter(({ name }) => Object.hasOwn(BLOCK_LABEL_BY_SECTION, name)));
      queue(() => {
        mirrorBlocks(workspaceId, sections);
        return mirrorItems(workspaceId, workspacePath, sections, at);
      });
    },

    onMemorySet({ workspaceId, missionId, key, value, at }) {
      const subject = cutText(key, MAX_SUBJECT);
      if (!subject) return;
      queue(() => {
        const old = store.findActiveFact(workspaceId, 'note', subject, missionId);
        const note = { workspaceId, missionId, subject, statement: cutText(value, MAX_STATEMENT), validFrom: at };
        if (value)
          replaceFact(store, old, newFact({ ...note, kind: 'note', source: 'maestro', sourceRef: `memory:${key}` }));
        else if (old) store.updateFact(old.id, { invalidAt: at });
      });
    },
  };
};
