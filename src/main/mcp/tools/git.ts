/** The mission's branch: made, looked at, and merged. */
import { existsSync } from 'node:fs';
import { MISSION_ENDED } from '@halvek/shared/domain/mission';
import { z } from 'zod';
import { MergeService } from '../../project/merge/mergeService.ts';
import { type Obstacle, UsersCheckout } from '../../project/merge/usersCheckout.ts';
import { WorktreeService } from '../../project/worktrees.ts';
import type { ToolKit } from '../kit/index.ts';
import { ToolRefusal } from '../kit/refusal.ts';
import { say } from '../texts.ts';
import { defineTool, fail, type ToolCallContext } from '../tool.ts';

export const gitTools = ({ state, news, workspaceFor, missionIdFor, branchRefused }: ToolKit) => {
  const projectFolder = (ctx: ToolCallContext) => {
    const { path } = workspaceFor(ctx);
    if (existsSync(path)) return path;
    throw new ToolRefusal(
      'NO_WORKSPACE',
      `The project folder ${path} does not exist: it was moved, renamed or deleted. Ask the user with ask_user to put it back, or to open it at its new place.`,
    );
  };
  const worktrees = (ctx: ToolCallContext) => new WorktreeService(projectFolder(ctx), ctx.signal);

  const awaitUser = async (ctx: ToolCallContext, obstacle: Obstacle, isAtMerge: boolean) => {
    if (ctx.missionId === null) return;
    const checkout = new UsersCheckout(workspaceFor(ctx).path);
    const index = await checkout.indexFile().catch(() => undefined); // what was done before stands all the same
    const isSettled = () => checkout.isSettled(obstacle);
    news.mergeWaits(ctx.missionId, { isSettled, isAtMerge, ...(index && { index }) });
  };

  const ownerOf = (mission: string) => {
    const own = state.missions.findMission(mission);
    const others = state
      .get()
      .missions.filter(
        ({ id, workspaceId, status }) =>
          id !== mission && workspaceId === own?.workspaceId && !MISSION_ENDED.includes(status),
      );
    return { mission, branch: own?.worktree ?? null, taken: others.flatMap(({ worktree }) => worktree ?? []) };
  };

  return [
    defineTool({
      name: 'git_worktree_create',
      title: 'Create worktree',
      description: 'Creates an isolated worktree for the mission. Two agents should never write to the same branch.',
      input: z.object({
        branch: z.string(),
        missionId: z.string().optional().describe('Registers the worktree on the mission, for resumption'),
      }),
      destructive: true,
      async handler({ branch, missionId: named }, ctx) {
        const service = worktrees(ctx);
        const missionId = missionIdFor(ctx, named);
        const withoutBranch = (reason: string) => {
          if (missionId) branchRefused(missionId);
          return fail(
            'WORKTREE_FAILED',
            `${reason}\nSo this mission has no branch yet. Unless the name is at fault, ask the user with ask_user to mend what is ` +
              'in the way, say how, and call git_worktree_create again then. Until it succeeds, no agent may work in ' +
              `the user's folder, among their unfinished files, unless they allow it (ask_user): then pass ` +
              `${workspaceFor(ctx).path} as cwd, and have the agents commit only their own files, by name.`,
          );
        };
        const refusal = await service.refusal();
        if (refusal) return withoutBranch(refusal);
        const lack = !(await service.isRepo())
          ? 'is not a git repository'
          : !(await service.hasCommit()) && 'is a git repository without a commit yet, so no branch can be made';
        if (lack) {
          return fail(
            'NOT_A_REPO',
            `${workspaceFor(ctx).path} ${lack}. Work DIRECTLY in the workspace (pass this cwd to the executors), skip isolation and merging, and tell the user via user_notify that without git there is no per-mission isolation.`,
          );
        }
        try {
          const { obstacle, ...worktree } = await service.create(
            branch,
            'HEAD',
            missionId ? ownerOf(missionId) : undefined,
          );
          if (missionId) state.missions.setMissionWorktree(missionId, worktree.branch);
          if (obstacle) await awaitUser(ctx, obstacle, false);
          return { ok: true, ...worktree };
        } catch (error) {
          return withoutBranch((error as Error).message);
        }
      },
    }),

    defineTool({
      name: 'git_worktree_list',
      title: 'List worktrees',
      description: 'Existing worktrees in the workspace repository.',
      input: z.object({}),
      halvek: true,
      handler: async (_args, ctx) => ({ ok: true, worktrees: await worktrees(ctx).list() }),
    }),

    defineTool({
      name: 'git_diff',
      title: 'Summary diff',
      description:
        'Change statistics against a ref. Use to review before merging: with HEAD...<branch> you see what the branch of a mission brings. The default shows only what is uncommitted in the workspace itself.',
      input: z.object({ ref: z.string().default('HEAD') }),
      handler: async ({ ref }, ctx) => ({ ok: true, diff: await worktrees(ctx).diff(ref) }),
    }),

    defineTool({
      name: 'git_status',
      title: 'Git status',
      description: 'State of the working tree.',
      input: z.object({ cwd: z.string().optional().describe('Such as the folder of a worktree') }),
      halvek: true,
      async handler({ cwd }, ctx) {
        const service = worktrees(ctx);
        try {
          return { ok: true, status: await service.status(cwd) };
        } catch (error) {
          return fail('GIT_ERROR', (error as Error).message);
        }
      },
    }),

    defineTool({
      name: 'git_merge',
      title: 'Merge branch',
      description:
        "Brings the mission's branch back into the repository's default branch. Omit `into`: the app finds out whether that is main, master or another one. It takes what is committed, so uncommitted files, the user's or an executor's, refuse it. On a conflict the merge is aborted and you get the message; the repository is never left dirty.",
      input: z.object({ from: z.string(), into: z.string().optional() }),
      destructive: true,
      async handler({ from, into }, ctx) {
        const folder = projectFolder(ctx);
        const owner = ctx.missionId && ownerOf(ctx.missionId);
        if (owner && (await new WorktreeService(folder, ctx.signal).isOthers(from, owner))) {
          return fail(
            'MERGE_CONFLICT',
            `"${from}" is the branch of another mission, and may hold half-done work. ${owner.branch ? `Yours is "${owner.branch}". ` : ''}` +
              'When the user asks for that work as well, have an executor merge it into your own branch first.',
          );
        }
        const { obstacle, switchedFrom, ...merge } = await new MergeService(folder, ctx.signal).merge(from, into);
        if (obstacle) await awaitUser(ctx, obstacle, true);
        if (switchedFrom) {
          const notice = say('branchSwitched', { branch: merge.into, earlier: switchedFrom });
          state.notify(notice, 'warn', { missionId: ctx.missionId });
        }
        if (!merge.ok) return fail('MERGE_CONFLICT', merge.message);
        if (ctx.missionId !== null) news.merged(ctx.missionId);
        return merge;
      },
    }),
  ];
};
