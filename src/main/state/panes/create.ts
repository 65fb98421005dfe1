import { randomUUID } from 'node:crypto';
import { isAbsolute, resolve } from 'node:path';
import { paneDefaultModelFor } from '@halvek/adapters/specs';
import { EVU_PANE_MODEL, findModelOption } from '@halvek/shared/domain/modelCatalog';
import { emptyMetrics, type Pane } from '@halvek/shared/domain/pane';
import { resolveAgentEffort } from '@halvek/shared/domain/squad';
import { WEB_ERROR_CODES } from '@halvek/shared/domain/web/guards';
import { DomainError } from '../../common/domainError.ts';
import { agentById } from '../../catalogue/agents.ts';
import type { StateContext } from '../core/context.ts';
import { PaneError } from '../core/errors.ts';
import type { PaneRequest, Panes } from './index.ts';

/** A relative folder lies in the workspace. The disk is not looked at: the engine refuses a folder that is not there. */
export const resolvePaneCwd = ({ cwd }: { cwd?: string | undefined }, workspacePath?: string | null): string => {
  const folder = cwd ?? workspacePath ?? '~';
  return folder === '~' || isAbsolute(folder) || !workspacePath ? folder : resolve(workspacePath, folder);
};

export const assertPaneModel = ({ model, adapter }: PaneRequest): void => {
  if (!model || adapter === 'shell' || adapter === 'browser') return;
  const owner = findModelOption(model)?.adapter;
  if (owner === adapter) return;
  throw new PaneError(
    'MODEL_ADAPTER_MISMATCH',
    owner
      ? `Model "${model}" runs on the "${owner}" CLI, not on "${adapter}".`
      : `Unknown model "${model}" for the "${adapter}" CLI.`,
  );
};

export const paneCreation = (
  ctx: StateContext<'missions' | 'observers' | 'panes' | 'restart' | 'squads' | 'workspaces'>,
  removePane: (pane: Pane) => void,
): Pick<Panes, 'createPane' | 'resolvePaneWebAccount'> => {
  const { state, store } = ctx;
  let paneSeq: number | undefined;

  const resolvePaneWebAccount = ({ webAccountId, adapter }: PaneRequest) => {
    if (!webAccountId) return null;
    if (adapter !== 'browser') {
      throw new PaneError('WEB_ACCOUNT_NOT_BROWSER', 'Only a browser pane can run on a web account partition.');
    }
    if (!store.snapshot.webAccounts.some(({ id }) => id === webAccountId)) {
      throw new DomainError(WEB_ERROR_CODES.NOT_FOUND, `web account ${webAccountId} not found`);
    }
    return webAccountId;
  };

  const buildPane = (request: PaneRequest): Pane => {
    const { snapshot } = store;
    const { adapter, workspaceId, missionId = null } = request;
    const webAccountId = resolvePaneWebAccount(request);
    const agent = request.agentId ? agentById(request.agentId) : undefined;
    const workspace = state.workspaces.findWorkspace(workspaceId);
    const mission = state.missions.findMission(missionId);
    const squad = mission?.squadId ? state.squads.squadById(mission.squadId) : null;
    // An agent moved to another program can't take its model along.
    const agentModel = agent?.adapter === adapter ? agent.model : undefined;
    paneSeq = (paneSeq ?? state.restart.lastPaneNumber) + 1;
    return {
      id: randomUUID(),
      workspaceId,
      missionId,
      byPerson: request.byPerson ?? false,
      label: `pane-${paneSeq}`,
      index: snapshot.panes.length + 1,
      adapter,
      engine: adapter === 'browser' ? 'browser' : (request.engine ?? snapshot.settings.defaultEngine),
      agentId: agent?.id ?? null,
      agentLabel: agent?.shortLabel ?? null,
      model: request.model ?? agentModel ?? (adapter === 'evu' ? EVU_PANE_MODEL : paneDefaultModelFor(adapter)),
      effort:
        request.effort ??
        mission?.effort ??
        resolveAgentEffort(agent?.id, squad?.agentEfforts, agent?.effort) ??
        snapshot.settings.defaultEffort,
      cwd: resolvePaneCwd(request, workspace?.path),
      worktree: null,
      status: 'starting',
      metrics: emptyMetrics(),
      bypassPermissions: true,
      sessionId: adapter === 'claude' ? randomUUID() : null, // the other programs choose their own
      webAccountId,
      createdAt: ctx.now(),
      closedAt: null,
    };
  };

  /** A maestro stands before its team, also when its mission goes on. */
  const insert = (pane: Pane) => {
    const { panes } = store.snapshot;
    const team = pane.engine === 'maestro' ? panes.findIndex(({ missionId }) => missionId === pane.missionId) : -1;
    panes.splice(team < 0 ? panes.length : team, 0, pane);
    panes.forEach((one, position) => (one.index = position + 1));
  };

  return {
    resolvePaneWebAccount,
    async createPane(request) {
      const pane = buildPane(request);
      insert(pane); // before its engine reports anything of it
      try {
        await ctx.panes.create(pane);
      } catch (error) {
        if (state.panes.findPane(pane.id)) removePane(pane);
        throw error;
      }
      if (!state.panes.findPane(pane.id)) return pane; // closed while it started
      store.changed({ show: ['panes'], save: { panes: 'all' } });
      state.observers.paneCreated(pane);
      return pane;
    },
  };
};
