/** What several screens read of the store. Lists are compared element by element: a change elsewhere redraws nothing. */
import { type ModelOption, modelOptions } from '@halvek/shared/domain/modelCatalog';
import { BUSY_MISSION, type Mission } from '@halvek/shared/domain/mission';
import type { Pane } from '@halvek/shared/domain/pane';
import type { Squad } from '@halvek/shared/domain/squad';
import type { Workspace } from '@halvek/shared/domain/workspace';
import { isWebLoginTerminal } from '@halvek/shared/domain/web/login';
import type { Catalog } from '@halvek/shared/ipc/snapshot';
import { useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { type AppState, useApp } from './app.ts';

/** The squads on offer: templates first, then the user's own. */
export const mergeSquads = (catalog: Catalog | null, customSquads: readonly Squad[]): Squad[] => [
  ...(catalog?.squads.filter(({ source }) => source === 'template') ?? []),
  ...customSquads,
];

/** A bot waits for the person to sign in, or to let it use an account. */
export const useIsLoginWaiting = (): boolean =>
  useApp((state) => state.webLoginRequests.some(({ status }) => !isWebLoginTerminal(status)));

/** A bot wants to ask another one, and waits for the person to allow it. */
export const useIsBotAsking = (): boolean =>
  useApp((state) => state.botDelegations.some(({ status }) => status === 'awaiting_approval'));

export const useActiveWorkspace = (): Workspace | null =>
  useApp((state) => state.workspaces.find(({ id }) => id === state.activeWorkspaceId) ?? null);

export const useActiveMission = (): Mission | null =>
  useApp((state) => state.missions.find(({ id }) => id === state.activeMissionId) ?? null);

/** The panes of the cockpit's grid: those of the mission, or the free ones; the assistant's is in every grid. */
export const useGridPanes = (workspaceId: string | null, missionId: string | null): Pane[] =>
  useApp(
    useShallow((state) =>
      state.panes.filter(
        (pane) => pane.workspaceId === workspaceId && (pane.engine === 'halvek' || pane.missionId === missionId),
      ),
    ),
  );

export const useWorkspaceMissions = (workspaceId: string | null): Mission[] =>
  useApp(useShallow((state) => state.missions.filter((mission) => mission.workspaceId === workspaceId)));

export const useWorkspacePanes = (workspaceId: string | null): Pane[] =>
  useApp(useShallow((state) => state.panes.filter((pane) => pane.workspaceId === workspaceId)));

export const busyWorkspaceIds = ({ missions }: { missions: readonly Mission[] }): string[] =>
  missions.filter(({ status }) => BUSY_MISSION.includes(status)).map(({ workspaceId }) => workspaceId);

export const useBusyWorkspaceIds = (): ReadonlySet<string> => {
  const ids = useApp(useShallow(busyWorkspaceIds));
  return useMemo(() => new Set(ids), [ids]);
};

export const useModelOptions = (): readonly ModelOption[] => {
  useApp((state) => state.discoveredModels); // the shared tables follow it
  return modelOptions();
};

/** The one in which the person works; none when it lies in a project that is not on the screen. */
export const focusedPane = ({
  panes,
  focusedPaneId,
  activeWorkspaceId,
}: Pick<AppState, 'panes' | 'focusedPaneId' | 'activeWorkspaceId'>): Pane | undefined =>
  panes.find(({ id, workspaceId }) => id === focusedPaneId && workspaceId === activeWorkspaceId);
