/** What agents remember: notes under a key that all missions of a project share, and the memory file of the project. */
import { ContextQuery } from '@halvek/shared/domain/contextEngine/search';
import { findNote, MemoryScope } from '@halvek/shared/domain/memory';
import { z } from 'zod';
import { MEMORY_SECTIONS } from '../../project/memory/format.ts';
import type { ProjectMemoryService } from '../../project/memory/service.ts';
import type { ToolKit } from '../kit/index.ts';
import { ToolRefusal } from '../kit/refusal.ts';
import { defineTool, fail, type ToolCallContext } from '../tool.ts';

/** Notes that one search gives. */
const MAX_FOUND = 20;
/** Of all facts, as the notes are among them. */
const MAX_SEARCHED = 50;

export const sharedMemoryTools = ({ state, engine, contextAtStart, workspaceFor, missionIdFor }: ToolKit) => {
  const callerWorkspace = (ctx: ToolCallContext) => {
    try {
      return workspaceFor(ctx);
    } catch (error) {
      if (error instanceof ToolRefusal) return null; // the plain search needs none
      throw error;
    }
  };

  return [
    defineTool({
      name: 'memory_set',
      title: 'Write memory',
      description:
        'Stores a fact that other agents (and future missions) can read. Use for decisions, conventions, and results.',
      input: z.object({
        key: z.string(),
        value: z.string(),
        scope: MemoryScope.default('workspace'),
        missionId: z.string().nullish(),
      }),
      handler({ key, value, scope, missionId }, ctx) {
        state.memory.setMemory(key, value, scope, missionIdFor(ctx, missionId));
        return { ok: true };
      },
    }),

    defineTool({
      name: 'memory_get',
      title: 'Read memory',
      description: 'Retrieves a value stored earlier.',
      input: z.object({ key: z.string() }),
      halvek: true,
      handler({ key }, ctx) {
        const entry = findNote(state.get().memory, key, callerWorkspace(ctx)?.id);
        return entry ? { ok: true, value: entry.value } : fail('NOT_FOUND', 'Key does not exist.');
      },
    }),

    defineTool({
      name: 'memory_search',
      title: 'Search memory',
      description: 'Searches for a substring in keys and values.',
      input: z.object({ query: z.string() }),
      halvek: true,
      async handler({ query }, ctx) {
        const workspace = callerWorkspace(ctx);
        if (engine && contextAtStart && query.trim() && workspace && !engine.status().degraded) {
          const wanted = { workspaceId: workspace.id, text: query, kinds: ['fact'], limit: MAX_SEARCHED };
          const { hits } = await engine.search(ContextQuery.parse(wanted));
          const entries = hits.flatMap(({ id }) => {
            const fact = engine.store.getFact(id);
            if (fact?.kind !== 'note') return [];
            const { subject: key, statement, missionId, updatedAt } = fact;
            // The engine keeps only the beginning of a long one, which nobody could tell from the whole.
            const note = findNote(state.get().memory, key, workspace.id)?.value;
            const value = note?.startsWith(statement) ? note : statement;
            return [{ key, value, scope: missionId === null ? 'workspace' : 'mission', missionId, updatedAt }];
          });
          return { ok: true, entries: entries.slice(0, MAX_FOUND) };
        }
        const wanted = query.toLowerCase();
        const entries = state
          .get()
          .memory.filter(({ workspaceId: owner }) => !owner || !workspace || owner === workspace.id)
          .filter(({ key, value }) => [key, value].some((part) => part.toLowerCase().includes(wanted)))
          .slice(0, MAX_FOUND);
        return { ok: true, entries };
      },
    }),
  ];
};

const REACHED_CAP =
  'section reached its cap; older items were discarded — consolidate with replace=true, or promote what must last with project_memory_archive';
const KEPT =
  'kept lists what stands in the section beside your text: you had not read it, as the user or another mission may have written it meanwhile. Where the two disagree, correct yours.';
const LEFT_OUT =
  'leftOut lists what was not written again: the user or another mission has removed or reworded it since you read it.';

const Facts = z.object({ section: z.enum(MEMORY_SECTIONS), content: z.string() });

export const projectMemoryTools = ({ state, struckOutOf, workspaceFor }: ToolKit) => {
  const projectMemory = (ctx: ToolCallContext): ProjectMemoryService => {
    const memory = state.memory.projectMemory(workspaceFor(ctx).id);
    if (memory) return memory;
    throw new ToolRefusal('NO_WORKSPACE', 'No active workspace.');
  };

  return [
    defineTool({
      name: 'project_memory_read',
      title: "Read the project's long-term memory",
      description:
        'Everything that is already known about this project, from all its missions, in the sections Stack, Architecture, Conventions, Decisions, Pitfalls and Glossary. Call it at the start of every mission, to go on where the project left off. An empty result means a new project.',
      input: z.object({}),
      halvek: true,
      async handler(_args, ctx) {
        const content = await projectMemory(ctx).read();
        state.memory.knownTo(ctx.missionId)?.add(content);
        return { ok: true, content, empty: !content.trim(), ...struckOutOf(workspaceFor(ctx).id, content) };
      },
    }),

    defineTool({
      name: 'project_memory_note',
      title: 'Record durable project knowledge',
      description:
        "Records facts that matter to future missions: the stack, a convention of the team, an architecture decision, a pitfall. Keep entries concise, one item per line, curated rather than dumped. They go to the section's recent tier, whose oldest items are discarded when it overflows. With replace true you consolidate or correct that tier; the archived one stays as it is, and so does what others have written since you read the section: the answer names it. What must never be pruned belongs to project_memory_archive.",
      input: Facts.extend({
        content: z.string().describe('One or more items, one per line'),
        replace: z.boolean().optional().describe('Rewrites the section instead of appending to it'),
      }),
      destructive: true,
      async handler({ replace = false, ...facts }, ctx) {
        const known = state.memory.knownTo(ctx.missionId);
        const {
          truncated,
          unread = [],
          removedSince = [],
        } = await projectMemory(ctx).note({ ...facts, replace, known });
        const hints = [...(unread.length > 0 ? [KEPT] : []), ...(removedSince.length > 0 ? [LEFT_OUT] : [])];
        return {
          ok: true,
          ...(truncated && { note: REACHED_CAP }),
          ...(unread.length > 0 && { kept: unread }),
          ...(removedSince.length > 0 && { leftOut: removedSince }),
          ...(hints.length > 0 && { hint: hints.join(' ') }),
        };
      },
    }),

    defineTool({
      name: 'project_memory_archive',
      title: 'Archive a durable project fact (never auto-pruned)',
      description:
        "Promotes facts to the section's archived tier, which is never pruned and is shown in full at the start of every mission. Use it with care: for what holds for the whole life of the project, not for this mission. One fact per line; a line that stands word for word in the recent tier is moved, not duplicated. Only project_memory_forget removes an archived fact.",
      input: Facts.extend({ content: z.string().describe('One or more facts to archive, one per line') }),
      destructive: true,
      async handler(facts, ctx) {
        const result = await projectMemory(ctx).archive(facts);
        state.memory.knownTo(ctx.missionId)?.add(facts.content);
        return result;
      },
    }),

    defineTool({
      name: 'project_memory_forget',
      title: 'Forget an archived project fact',
      description:
        'Removes facts from the archived tier, the only way in which an archived fact goes. Use it sparingly, when a fact is no longer true. Matches the exact text, one fact per line, without its marker and surrounding blanks, and tells how many lines were removed: 0 means that nothing matched, so read the exact wording with project_memory_read. The recent tier is never touched.',
      input: Facts.extend({
        content: z.string().describe('Exact text of the archived fact(s) to remove, one per line'),
      }),
      destructive: true,
      async handler(facts, ctx) {
        const { removed } = await projectMemory(ctx).forget(facts);
        state.memory.knownTo(ctx.missionId)?.drop(facts.content.split('\n'));
        return { ok: true, removed, ...(removed === 0 && { note: 'no matching archived line found' }) };
      },
    }),
  ];
};
