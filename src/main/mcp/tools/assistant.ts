/** How the assistant sees and moves the whole app. */
import { MAX_HALVEK_COMMANDS } from '@halvek/shared/ipc/halvek';
import { cutText } from '@halvek/shared/values';
import { z } from 'zod';
import type { ToolKit } from '../kit/index.ts';
import { defineTool, fail } from '../tool.ts';

/** The longest brief in the overview. */
const BRIEF_CHARS = 400;

export const assistantTools = ({ state, services, guardMission }: ToolKit) => [
  defineTool({
    name: 'app_overview',
    title: 'App overview',
    description:
      'Call this first for any question about projects, missions or "the last mission". Lists the active workspace and mission, every workspace, every mission, newest first, with its status, brief, summary, cost and task progress, and the number of panes.',
    input: z.object({}),
    halvek: true,
    handler() {
      const { activeWorkspaceId, workspaces, missions, tasks, panes } = state.get();
      return {
        ok: true,
        activeWorkspaceId,
        activeMissionId: null, // only the UI knows which one it shows
        workspaces: workspaces.map(({ id, name, path, closed }) => ({ id, name, path, closed: closed === true })),
        missions: missions
          .toSorted((a, b) => b.startedAt - a.startedAt)
          .map((mission) => {
            const own = tasks.filter(({ missionId }) => missionId === mission.id);
            return {
              id: mission.id,
              name: mission.name,
              status: mission.status,
              archived: mission.archived,
              workspaceId: mission.workspaceId,
              workspaceName: state.workspaces.findWorkspace(mission.workspaceId)?.name ?? mission.workspaceId,
              brief: mission.brief.length > BRIEF_CHARS ? `${cutText(mission.brief, BRIEF_CHARS - 1)}…` : mission.brief,
              summary: mission.summary,
              createdAt: mission.startedAt,
              startedAt: mission.startedAt,
              finishedAt: mission.finishedAt,
              costUsd: mission.usd,
              tasks: { done: own.filter(({ status }) => status === 'done').length, total: own.length },
            };
          }),
        panes: panes.length,
      };
    },
  }),

  defineTool({
    name: 'mission_detail',
    title: 'Mission detail',
    description:
      'One mission with its whole brief, its plan and a summary of its board. Call it after app_overview when the user wants details.',
    input: z.object({ missionId: z.string() }),
    halvek: true,
    handler({ missionId }, ctx) {
      guardMission(ctx, missionId);
      const { missions, tasks, boardCards, boardColumns } = state.get();
      const mission = missions.find(({ id }) => id === missionId);
      if (!mission) return fail('NO_MISSION', `Mission "${missionId}" does not exist.`);
      const { id, name, status, mode, maestro, workspaceId, brief, summary, worktree, maxUsd } = mission;
      const columns = new Map(boardColumns.map((column) => [column.id, column.title]));
      return {
        ok: true,
        mission: {
          id,
          name,
          status,
          mode,
          maestro,
          workspaceId,
          workspaceName: state.workspaces.findWorkspace(workspaceId)?.name ?? null,
          brief,
          summary,
          worktree,
          costUsd: mission.usd,
          maxUsd,
          startedAt: mission.startedAt,
          finishedAt: mission.finishedAt,
          archived: mission.archived,
        },
        tasks: tasks
          .filter((task) => task.missionId === missionId)
          .toSorted((a, b) => a.order - b.order)
          .map((task) => ({ id: task.id, title: task.title, status: task.status, result: task.result })),
        board: boardCards
          .filter((card) => card.missionId === missionId)
          .toSorted((a, b) => a.order - b.order)
          .map((card) => ({
            cardId: card.id,
            title: card.title,
            type: card.type,
            column: columns.get(card.columnId) ?? card.columnId,
            latestNote: card.activity.at(-1)?.message ?? null,
          })),
      };
    },
  }),

  defineTool({
    name: 'halvek_execute',
    title: 'Execute app commands',
    description:
      'The only way to act on the app: navigate, switch, open or close a project; create, switch, pause, resume, abort, archive or delete a mission; talk to the maestro of a mission; change the settings that are open to you, the grid layout and panes. Runs the commands in order and answers one {ok, message} for each; after a failed one the rest is skipped.',
    input: z.object({ commands: z.array(z.record(z.string(), z.unknown())).min(1).max(MAX_HALVEK_COMMANDS) }),
    callers: 'halvek',
    halvek: true,
    handler: ({ commands }) =>
      services.halvek?.()?.executeCommands(commands) ??
      fail('HALVEK_UNAVAILABLE', 'The Halvek agent service is not running.'),
  }),
];
