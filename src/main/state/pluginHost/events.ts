/** What plug-ins hear of missions and boards. */
import type { BoardAttachment, BoardCard, BoardCardQuestion, BoardColumn } from '@halvek/shared/domain/board';
import { type BoardColumnRole, columnRole } from '@halvek/shared/domain/columnRole';
import type { Mission, MissionStatus } from '@halvek/shared/domain/mission';
import type { StateContext } from '../core/context.ts';

type Uses = 'missions' | 'panes' | 'workspaces';

interface PluginMissionRef {
  id: string;
  name: string;
  workspaceId: string;
  workspaceName: string;
  status: MissionStatus;
  createdAt: number;
}

interface PluginColumnRef {
  id: string;
  title: string;
  order: number;
  role: BoardColumnRole | null;
}

interface PluginCardRef extends BoardCard {
  assignee: { paneId: string; label: string; agentId: string | null } | null;
  columnTitle: string;
  columnRole: BoardColumnRole | null;
}

interface OnBoard {
  /** null: deleted meanwhile. */
  mission: PluginMissionRef | null;
  /** By their order. */
  columns: PluginColumnRef[];
}
interface OnCard extends OnBoard {
  card: PluginCardRef;
}

export type PluginEvent =
  | { type: 'mission.created' | 'mission.renamed'; mission: PluginMissionRef }
  | { type: 'mission.finished'; mission: PluginMissionRef; status: MissionStatus; summary: string | null }
  | ({ type: 'board.columns_set' } & OnBoard)
  | ({ type: 'board.card_created' } & OnCard)
  | ({ type: 'board.card_updated'; changed: string[]; note: string | null } & OnCard)
  | ({ type: 'board.card_moved'; from: PluginColumnRef | null; to: PluginColumnRef | null } & OnCard)
  | ({ type: 'board.card_question_asked' | 'board.card_question_answered'; question: BoardCardQuestion } & OnCard)
  | ({ type: 'board.card_attached'; attachment: BoardAttachment } & OnCard)
  | { type: 'board.card_deleted'; mission: PluginMissionRef | null; cardIds: string[] };

export interface PluginBoardSnapshot {
  mission: PluginMissionRef;
  columns: PluginColumnRef[];
  cards: PluginCardRef[];
}

export interface PluginEvents {
  /** Gives back how to stop. */
  onPluginEvent(listener: (event: PluginEvent) => void): () => void;
  /** Never fails. `make` is called only when somebody listens. */
  emitPluginEvent(make: () => PluginEvent): void;
  pluginMissionRef(mission: Mission): PluginMissionRef;
  pluginMissionRefById(missionId: string): PluginMissionRef | null;
  pluginColumnRef(column: BoardColumn): PluginColumnRef;
  pluginColumnRefs(missionId: string): PluginColumnRef[];
  pluginCardRef(card: BoardCard): PluginCardRef;
  /** The boards of all missions that are not archived, or of one. */
  pluginBoardSnapshots(missionId?: string): PluginBoardSnapshot[];
}

export const createPluginEvents = ({ state, store }: StateContext<Uses>): PluginEvents => {
  const { snapshot } = store;
  const listeners = new Set<(event: PluginEvent) => void>();

  const pluginMissionRef: PluginEvents['pluginMissionRef'] = ({ id, name, workspaceId, status, startedAt }) => ({
    id,
    name,
    workspaceId,
    workspaceName: state.workspaces.findWorkspace(workspaceId)?.name ?? '',
    status,
    createdAt: startedAt,
  });

  const pluginColumnRef: PluginEvents['pluginColumnRef'] = (column) => {
    const { id, title, order } = column;
    return { id, title, order, role: columnRole(column) };
  };

  const pluginColumnRefs = (missionId: string) =>
    snapshot.boardColumns
      .filter((column) => column.missionId === missionId)
      .map(pluginColumnRef)
      .sort((a, b) => a.order - b.order);

  const pluginCardRef: PluginEvents['pluginCardRef'] = (card) => {
    const pane = state.panes.findPane(card.assigneePaneId);
    const column = snapshot.boardColumns.find(({ id }) => id === card.columnId);
    return {
      ...card,
      assignee: pane ? { paneId: pane.id, label: pane.label, agentId: pane.agentId } : null,
      columnTitle: column?.title ?? '',
      columnRole: column ? columnRole(column) : null,
    };
  };

  return {
    pluginMissionRef,
    pluginColumnRef,
    pluginColumnRefs,
    pluginCardRef,

    pluginMissionRefById(missionId) {
      const mission = state.missions.findMission(missionId);
      return mission ? pluginMissionRef(mission) : null;
    },

    onPluginEvent(listener) {
      const own = (event: PluginEvent) => listener(event); // the same function may listen twice
      listeners.add(own);
      return () => void listeners.delete(own);
    },

    emitPluginEvent(make) {
      if (listeners.size === 0) return;
      let event: PluginEvent;
      try {
        event = make();
      } catch (error) {
        return console.error('[plugins] failed to build plugin event:', error);
      }
      for (const listener of listeners) {
        try {
          listener(event);
        } catch (error) {
          console.error('[plugins] plugin event listener failed:', error);
        }
      }
    },

    pluginBoardSnapshots(missionId) {
      return snapshot.missions
        .filter(({ id, archived }) => !archived && (missionId === undefined || id === missionId))
        .map((mission) => ({
          mission: pluginMissionRef(mission),
          columns: pluginColumnRefs(mission.id),
          cards: snapshot.boardCards.filter((card) => card.missionId === mission.id).map(pluginCardRef),
        }))
        .filter(({ columns }) => columns.length > 0);
    },
  };
};
