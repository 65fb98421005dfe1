/** What agents ask of the project's memory, and write into it. */
import {
  ContextBlockLabel,
  ContextEpisodeOutcome,
  ContextFactKind,
} from '@halvek/shared/domain/contextEngine/knowledge';
import { ContextHitKind } from '@halvek/shared/domain/contextEngine/search';
import { text } from '@halvek/shared/schema';
import { cutText } from '@halvek/shared/values';
import { z } from 'zod';
import type { ToolKit } from '../kit/index.ts';
import {
  MISSION_BLOCK_LABELS,
  pickBlock,
  PROJECT_BLOCK_LABELS,
  requireMission,
  workspaceRelativePath,
} from '../kit/projectContext.ts';
import { ToolRefusal } from '../kit/refusal.ts';
import { defineTool, fail, type ToolCallContext, type ToolDefinition } from '../tool.ts';
import { contextPlanningTools } from './contextPlanning.ts';

/** One result must not flood the caller's context. All in characters. */
const HIT_CHARS = 600;
const SEARCH_CHARS = 4000;
const FILE_NOTES_CHARS = 4000;
const EPISODE_CHARS = 300;

export const contextTools = (kit: ToolKit): ToolDefinition[] => {
  const available = () => kit.contextAtStart;
  return [...memoryTools(kit), ...blockTools(kit), ...contextPlanningTools(kit)].map((tool) => ({
    ...tool,
    available,
  }));
};

/** An agent may name a file of its worktree by its whole path. */
const relativePath = (workspacePath: string, ownFolder: string, path: string): string => {
  const relative = workspaceRelativePath(workspacePath, path) ?? workspaceRelativePath(ownFolder, path);
  if (relative !== undefined) return relative;
  throw new ToolRefusal('INVALID_PATH', `"${path}" is outside the workspace — use a workspace-relative path instead.`);
};

const memoryTools = (kit: ToolKit) => [
  defineTool({
    name: 'context_search',
    title: 'Search project memory',
    description:
      'Ranked search over facts, past card episodes, artifacts (card documents, reports, evidence) and memory blocks. Your compiled briefing already carries what the task needs: this is for a targeted follow-up, not a substitute for reading the briefing. Check a hit with `stale: true` before you rely on it: its file has changed since.',
    input: z.object({
      query: text(1, 300).min(2),
      kinds: z.array(ContextHitKind).optional(),
      filePaths: z.array(z.string()).max(16).optional(),
      limit: z.int().min(1).max(10).default(8),
      includeStale: z.boolean().default(true),
    }),
    callers: 'both',
    async handler({ query, limit, ...filter }, ctx) {
      const engine = kit.contextGuard();
      const { id: workspaceId } = kit.workspaceFor(ctx);
      kit.pilotBudgetGuard(ctx);
      const found = await engine.search({
        ...filter,
        workspaceId,
        missionId: kit.ownMissionId(ctx) ?? undefined,
        text: query,
        limit,
        maxCharsPerHit: HIT_CHARS,
      });
      const hits = found.hits.slice(0, limit).map((hit) => ({ ...hit, text: cutText(hit.text, HIT_CHARS) }));
      let chars = 0;
      const tooMany = hits.findIndex((hit) => (chars += hit.text.length) > SEARCH_CHARS);
      const kept = tooMany === -1 ? hits : hits.slice(0, tooMany);
      const served = kept.reduce((sum, hit) => sum + hit.text.length, 0);
      return {
        ok: true,
        hits: kept,
        partial: found.partial || kept.length < hits.length,
        charBudgetLeft: kit.recordPilotChars(ctx, served),
      };
    },
  }),

  defineTool({
    name: 'context_file_notes',
    title: 'What is known about these files',
    description:
      'Everything the engine knows about up to 8 files: facts, past episodes that touched them, structural neighbours, and live collisions (other panes of the mission editing the same path). Look here before you start on a file that another pane may be touching.',
    input: z.object({ paths: z.array(z.string().min(1)).min(1).max(8) }),
    callers: 'both',
    async handler({ paths }, ctx) {
      const engine = kit.contextGuard();
      const workspace = kit.workspaceFor(ctx);
      kit.pilotBudgetGuard(ctx);
      const cwd = await kit.ownFolder(ctx, workspace.path);
      const files = await engine.fileNotes(
        {
          workspaceId: workspace.id,
          missionId: kit.ownMissionId(ctx),
          paths: paths.map((path) => relativePath(workspace.path, cwd, path)),
        },
        await kit.liveContextFor(ctx),
      );
      const notes = files.map((file) => ({ ...file, facts: [...file.facts], neighbours: [...file.neighbours] }));
      const isTooLong = () => JSON.stringify(notes).length > FILE_NOTES_CHARS;
      while (isTooLong() && notes.some(({ facts }) => facts.length > 0)) for (const { facts } of notes) facts.pop();
      while (isTooLong() && notes.some(({ neighbours }) => neighbours.length > 0)) {
        for (const { neighbours } of notes) neighbours.pop();
      }
      return { ok: true, files: notes, charBudgetLeft: kit.recordPilotChars(ctx, JSON.stringify(notes).length) };
    },
  }),

  defineTool({
    name: 'context_episodes',
    title: 'Past card episodes',
    description:
      'Cards that have ended, of all missions of this project, with their outcome, the files they touched and their cost: what happened before, not what to do now (that is the briefing). Use it to see how a similar task went, or whether a file has a history of rework.',
    input: z.object({
      query: text(300).optional(),
      cardId: z.string().optional(),
      paths: z.array(z.string()).max(16).optional(),
      outcome: ContextEpisodeOutcome.optional(),
      limit: z.int().min(1).max(10).default(5),
    }),
    handler({ query = '', limit, ...filter }, ctx) {
      const engine = kit.contextGuard();
      const { id: workspaceId } = kit.workspaceFor(ctx);
      const wanted = query.toLowerCase();
      // An open card tells of nothing that was done: the mission's own are given when they are asked for.
      const asksForOpen = filter.outcome === 'open' || filter.cardId !== undefined;
      const episodes = engine.store
        .listEpisodes({ ...filter, workspaceId, endedCards: !asksForOpen, limit: 200 })
        .filter(({ outcome, missionId }) => outcome !== 'open' || missionId === ctx.missionId)
        .filter(({ title, description, lastReport, summary }) =>
          [title, description, lastReport ?? '', summary ?? ''].join(' ').toLowerCase().includes(wanted),
        )
        .slice(0, limit)
        .map((episode) => ({
          ...episode,
          description:
            episode.description.length > EPISODE_CHARS
              ? `${cutText(episode.description, EPISODE_CHARS - 1)}…`
              : episode.description,
          filesTouched: episode.filesTouched.slice(0, 20),
        }));
      return { ok: true, episodes };
    },
  }),

  defineTool({
    name: 'context_fact_assert',
    title: 'Record one atomic fact',
    description:
      'Writes one atomic fact (a convention, pitfall, decision, outcome, file note or command) that future panes and missions will read. One statement per call, not a paragraph. supersedes names the fact that it corrects; otherwise a later fact of the same kind and subject replaces the earlier one by itself.',
    input: z.object({
      kind: ContextFactKind.exclude(['memory_item', 'note']),
      subject: text(1, 200),
      statement: text(1, 600),
      tags: z.array(z.string()).max(8).default([]),
      files: z.array(z.string()).max(10).default([]),
      confidence: z.number().min(0).max(1).optional(),
      missionScoped: z
        .boolean()
        .default(false)
        .describe('true = relevant only for this mission; default = workspace-wide, outlives the mission'),
      supersedes: z.string().optional().describe('Explicit fact id this one corrects/replaces'),
    }),
    callers: 'both',
    async handler({ files, confidence, missionScoped, supersedes, ...fact }, ctx) {
      const engine = kit.contextGuard();
      const workspace = kit.workspaceFor(ctx);
      const cwd = await kit.ownFolder(ctx, workspace.path);
      const paths = files.map((path) => relativePath(workspace.path, cwd, path));
      if (supersedes && !engine.store.getFact(supersedes)) {
        return fail('NOT_FOUND', `No fact "${supersedes}" to supersede — call context_search to find the current id.`);
      }
      const { paneId } = ctx;
      const { fact: stored, superseded } = await engine.assertFact({
        ...fact,
        workspaceId: workspace.id,
        missionId: missionScoped ? kit.ownMissionId(ctx) : null,
        files: paths,
        place: { workspacePath: workspace.path, cwd },
        // An executor's word counts for less than the maestro's.
        confidence: paneId === null ? (confidence ?? 0.8) : Math.min(confidence ?? 0.5, 0.5),
        source: paneId === null ? 'maestro' : 'pane',
        sourceRef: paneId === null ? null : `pane:${paneId}`,
        paneId,
        supersedes,
      });
      return { ok: true, factId: stored.id, superseded, stale: false };
    },
  }),
];

const blockTools = (kit: ToolKit) => {
  /** The caller's mission, when the block is one that it may write. */
  const writableBlock = (ctx: ToolCallContext, tool: string, label: ContextBlockLabel) => {
    const engine = kit.contextGuard();
    const { id: workspaceId } = kit.workspaceFor(ctx);
    const missionId = requireMission(ctx, tool);
    if (label.startsWith('project:')) throw readOnly(label);
    return { engine, target: { workspaceId, missionId, label, source: 'maestro' as const } };
  };
  const readOnly = (label: string) =>
    new ToolRefusal(
      'READ_ONLY',
      `"${label}" is read-only here — use project_memory_note to edit project-level blocks.`,
    );
  const unknownBlock = (label: string) =>
    fail('NO_BLOCK', `Unknown block label "${label}" — call context_block_read to see the valid ones.`);

  return [
    defineTool({
      name: 'context_block_read',
      title: 'Read memory blocks',
      description:
        "Reads the six read-only project:* blocks (mirrors of the project memory file) and the mission's two writable mission:* blocks; without label all of them. A mission block that nobody has touched comes back empty.",
      input: z.object({ label: ContextBlockLabel.optional() }),
      handler({ label }, ctx) {
        kit.contextGuard();
        const { id: workspaceId } = kit.workspaceFor(ctx);
        const read = (one: ContextBlockLabel) => pickBlock(kit.readBlock(workspaceId, ctx.missionId, one));
        const all = [...PROJECT_BLOCK_LABELS, ...(ctx.missionId === null ? [] : MISSION_BLOCK_LABELS)];
        const blocks = (label ? [label] : all).map(read);
        const memory = blocks
          .map(({ label: name, value }) => `## ${name.replace('project:', '')}\n${value}`)
          .join('\n');
        kit.state.memory.knownTo(ctx.missionId)?.add(memory);
        return { ok: true, blocks, ...kit.struckOutOf(workspaceId, memory) };
      },
    }),

    defineTool({
      name: 'context_block_append',
      title: 'Append to a mission memory block',
      description:
        'Appends one bullet per line of text to a mission:* block. Do it as things happen, not in a batch at the end: this is what survives a restart of the maestro. project:* blocks are read-only here; edit them with project_memory_note.',
      input: z.object({ label: ContextBlockLabel, text: text(1, 2000) }),
      destructive: true,
      handler({ label, text: added }, ctx) {
        const { engine, target } = writableBlock(ctx, 'context_block_append', label);
        const result = engine.appendBlock({ ...target, text: added });
        if ('block' in result) return { ok: true, label, chars: result.block.value.length, limit: result.block.limit };
        if (result.error === 'READ_ONLY') throw readOnly(label);
        if (result.error !== 'BLOCK_FULL') return unknownBlock(label);
        return fail(
          'BLOCK_FULL',
          `"${label}" is at its character limit — condense it with context_block_replace before appending more; nothing was written.`,
        );
      },
    }),

    defineTool({
      name: 'context_block_replace',
      title: 'Replace text in a mission memory block',
      description:
        'Exact-match replace inside a mission:* block. oldText must occur exactly once (none: NO_MATCH; two or more: AMBIGUOUS, quote more of the surrounding text); an empty newText deletes it. For consolidating or correcting, not for appending.',
      input: z.object({ label: ContextBlockLabel, oldText: z.string().min(1), newText: z.string() }),
      destructive: true,
      handler({ label, oldText, newText }, ctx) {
        const { engine, target } = writableBlock(ctx, 'context_block_replace', label);
        const result = engine.replaceBlock({ ...target, oldText, newText });
        if ('block' in result) return { ok: true, label, chars: result.block.value.length, limit: result.block.limit };
        switch (result.error) {
          case 'NO_MATCH': {
            const { value = '' } = engine.store.getBlock(target.workspaceId, target.missionId, label) ?? {};
            return fail(
              'NO_MATCH',
              `"${oldText}" was not found in "${label}" — call context_block_read to see the current text (starts: "${cutText(value, 200)}").`,
            );
          }
          case 'AMBIGUOUS':
            return fail(
              'AMBIGUOUS',
              `"${oldText}" occurs more than once in "${label}" — use more surrounding text so the match is unique.`,
            );
          case 'BLOCK_FULL':
            return fail(
              'BLOCK_FULL',
              `Replacing would push "${label}" over its character limit — use shorter newText, or condense first with another context_block_replace.`,
            );
          case 'READ_ONLY':
            throw readOnly(label);
          default:
            return unknownBlock(label);
        }
      },
    }),
  ];
};
