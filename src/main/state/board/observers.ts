import type { BoardCard } from '@halvek/shared/domain/board';
import { type BoardColumnRole, columnRole } from '@halvek/shared/domain/columnRole';
import type { ContextHooks } from '../contextFeed/ports.ts';
import type { StateContext } from '../core/context.ts';
import type { PluginCardRef, PluginColumnRef, PluginEvent, PluginMissionRef } from '../pluginHost/events.ts';

type CardChange = Parameters<ContextHooks['onCardChanged']>[0]['change'];

interface CardView {
  mission: PluginMissionRef | null;
  columns: PluginColumnRef[];
  card: PluginCardRef;
}

/** Who hears of changes on a board, apart from the UI. */
export const boardObservers = ({ state, store }: StateContext) => ({
  /** The role of the column that holds the card. */
  roleOf(card: BoardCard): BoardColumnRole | null {
    const column = store.snapshot.boardColumns.find(({ id }) => id === card.columnId);
    return column ? columnRole(column) : null;
  },

  tellContextEngine(card: BoardCard, change: CardChange, role: BoardColumnRole | null, at: number): void {
    const { missionId } = card;
    const workspaceId = state.contextFeed.missionWorkspaceId(missionId);
    if (!workspaceId) return;
    state.ctxHook((hooks) => hooks.onCardChanged({ workspaceId, missionId, card, columnRole: role, change, at }));
  },

  tellPlugins(card: BoardCard, make: (view: CardView) => PluginEvent): void {
    const { pluginHost } = state;
    pluginHost.emitPluginEvent(() =>
      make({
        mission: pluginHost.pluginMissionRefById(card.missionId),
        columns: pluginHost.pluginColumnRefs(card.missionId),
        card: pluginHost.pluginCardRef(card),
      }),
    );
  },
});
