/** The project's memory file and the agents' notes, as blocks and facts. */
import { CONTEXT_BLOCK_LIMITS, type ContextBlockLabel } from '@halvek/shared/domain/contextEngine/knowledge';
import type { ProjectMemorySection } from '@halvek/shared/domain/projectMemory';
import { cutText } from '@halvek/shared/values';
import { newFact } from '../records.ts';
import { type Hooks, type Ingestion, MAX_STATEMENT, MAX_SUBJECT, replaceFact } from './ingestion.ts';
import { extractPathsFromText } from './paths.ts';
import { createPauses } from './queue.ts';

const BLOCK_LABEL_BY_SECTION: Record<string, ContextBlockLabel> = {
  Stack: 'project:stack',
  Architecture: 'project:architecture',
  Conventions: 'project:conventions',
  Decisions: 'project:decisions',
  Pitfalls: 'project:pitfalls',
  Glossary: 'project:glossary',
};

/** To look at thousands of files at once would hold the app for a second. */
const PATHS_AT_ONCE = 500;

const blockValue = ({ items, archived }: ProjectMemorySection) => {
  const bullets = (lines: string[]) => lines.map((line) => `- ${line}`);
  return [...bullets(items), ...(archived.length > 0 ? ['### Archived', ...bullets(archived)] : [])].join('\n');
};

export const memoryHooks = (ingestion: Ingestion): Hooks<'onProjectMemoryChanged' | 'onMemorySet'> => {
  const { store, queue, versions } = ingestion;

  const mirrorBlocks = (workspaceId: string, sections: ProjectMemorySection[]) => {
    for (const [name, label] of Object.entries(BLOCK_LABEL_BY_SECTION)) {
      const section = sections.find((one) => one.name === name);
      const value = section ? blockValue(section) : '';
      if (value === (store.getBlock(workspaceId, null, label)?.value ?? '')) continue;
      store.upsertBlock({
        workspaceId,
        missionId: null,
        label,
        description: `Mirrored from PROJECT.md § ${name} (read-only — edit via project_memory_* tools).`,
        value,
        limit: CONTEXT_BLOCK_LIMITS[label],
        readOnly: true,
        source: 'project_md',
      });
    }
  };

  /**
   * An item is known by its section and its words. So what a person has pinned, trusted less or struck out stays so,
   * wherever it moves, until its words change. One that has left the file is superseded by itself, which no person can do.
   */
  const mirrorItems = async (
    workspaceId: string,
    workspacePath: string,
    sections: ProjectMemorySection[],
    at: number,
  ) => {
    const keyOf = (sourceRef: string | null, statement: string) => `${sourceRef}\n${statement}`;
    const items = new Map(
      sections.flatMap(({ name, items: recent, archived }) =>
        [...recent, ...archived].filter(Boolean).map((text) => {
          const item = { subject: name, sourceRef: `memory:${name}`, statement: cutText(text, MAX_STATEMENT), text };
          return [keyOf(item.sourceRef, item.statement), item] as const;
        }),
      ),
    );
    const added = new Map(items);
    const pause = createPauses(); // a cloned project may bring thousands
    for (const { id, sourceRef, statement } of store.statementsOf(workspaceId, 'memory_item')) {
      const isFirst = added.delete(keyOf(sourceRef, statement));
      const isGone = !isFirst && store.getFact(id)?.invalidAt === null; // a person may have struck it out meanwhile
      if (isGone) store.supersedeFact(id, id, at);
      await pause();
    }
    for (const { sourceRef, statement } of store.struckOut(workspaceId)) added.delete(keyOf(sourceRef, statement));
    const learned: { subject: string; sourceRef: string; statement: string; paths: string[] }[] = [];
    for (const { text, ...item } of added.values()) {
      learned.push({ ...item, paths: extractPathsFromText(text) });
      await pause();
    }
    const unseen = [...new Set(learned.flatMap(({ paths }) => paths))];
    const hashes = new Map<string, string | null>();
    while (unseen.length > 0) {
      const seen = await versions.seenAnywhere(workspaceId, workspacePath, unseen.splice(0, PATHS_AT_ONCE));
      for (const [path, hash] of seen) hashes.set(path, hash);
    }
    for (const { paths, ...item } of learned) {
      await pause();
      const [before] = store
        .factsSaying(workspaceId, 'memory_item', item.statement)
        .filter(({ sourceRef }) => sourceRef === item.sourceRef);
      const files = paths.map((path) => ({ path, blobHash: hashes.get(path) ?? null }));
      const fact = newFact({ ...item, workspaceId, files, validFrom: at, kind: 'memory_item', source: 'project_md' });
      const { pinned, confidence } = before ?? fact;
      store.insertFact({ ...fact, pinned, confidence });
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
        // Notes of the workspace once belonged to the mission that wrote them.
        const old = store.findActiveFact(workspaceId, 'note', subject, missionId ?? undefined);
        const note = { workspaceId, missionId, subject, statement: cutText(value, MAX_STATEMENT), validFrom: at };
        if (value)
          replaceFact(store, old, newFact({ ...note, kind: 'note', source: 'maestro', sourceRef: `memory:${key}` }));
        else if (old) store.updateFact(old.id, { invalidAt: at });
      });
    },
  };
};
