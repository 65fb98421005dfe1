import type { BoardAttachment, BoardCard, BoardCardQuestion, BoardColumn } from '@halvek/shared/domain/board';
import { columnRole } from '@halvek/shared/domain/columnRole';
import type { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import type { MemoryEntry } from '@halvek/shared/domain/memory';
import type { Mission } from '@halvek/shared/domain/mission';
import type { Pane, PaneMetrics, PaneStatus } from '@halvek/shared/domain/pane';
import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import type { Task } from '@halvek/shared/domain/task';
import type { Workspace } from '@halvek/shared/domain/workspace';
import type { BoardCardPatch } from './board/index.ts';
import type { ContextHooks } from './contextFeed/ports.ts';
import type { StateContext } from './core/context.ts';
import type { InboxEntry } from './inbox/entry.ts';
import type { PluginEvent } from './pluginHost/events.ts';

type Uses =
  | 'board'
  | 'contextEngine'
  | 'contextFeed'
  | 'ctxHook'
  | 'evoHook'
  | 'evoHookService'
  | 'maestros'
  | 'panes'
  | 'pluginHost'
  | 'watchdog';

/**
 * Who hears of what happens, apart from the window: the context engine, agent evolution, plug-ins and the watchdog.
 * The operation that makes a change announces it once, as in `state.observers.cardMoved(…)`; what each observer does
 * with it stands here. `ctxHook`, `evoHook` and `emitPluginEvent` log a failure: it costs neither the caller nor the
 * others anything.
 */
export const createObservers = ({ state, store: { snapshot }, now }: StateContext<Uses>) => {
  const tellPlugins = (make: () => PluginEvent) => state.pluginHost.emitPluginEvent(make);

  /** The context engine keeps what it learns by workspace: a mission that has just been deleted has none. */
  const tellContextEngine = (missionId: string, tell: (hooks: ContextHooks, workspaceId: string) => void) => {
    const workspaceId = state.contextFeed.missionWorkspaceId(missionId);
    if (workspaceId) state.ctxHook((hooks) => tell(hooks, workspaceId));
  };

  const roleOf = ({ columnId }: BoardCard) => {
    const column = snapshot.boardColumns.find(({ id }) => id === columnId);
    return column ? columnRole(column) : null;
  };

  const tellContextEngineOfCard = (card: BoardCard, change: 'created' | 'updated' | 'moved') => {
    const { missionId, updatedAt: at } = card;
    tellContextEngine(missionId, (hooks, workspaceId) =>
      hooks.onCardChanged({ workspaceId, missionId, card, columnRole: roleOf(card), change, at }),
    );
  };

  const pluginBoard = (missionId: string) => ({
    mission: state.pluginHost.pluginMissionRefById(missionId),
    columns: state.pluginHost.pluginColumnRefs(missionId),
  });
  const pluginCard = (card: BoardCard) => ({
    ...pluginBoard(card.missionId),
    card: state.pluginHost.pluginCardRef(card),
  });

  return {
    workspaceOpened({ id: workspaceId, path: workspacePath, lastOpenedAt: at }: Workspace): void {
      state.ctxHook((hooks) => hooks.onWorkspaceOpened({ workspaceId, workspacePath, at }));
    },

    projectMemoryChanged({ id: workspaceId, path: workspacePath }: Workspace, tree: ProjectMemoryTree): void {
      state.ctxHook((hooks) => hooks.onProjectMemoryChanged({ workspaceId, workspacePath, tree, at: now() }));
    },

    memorySet({ key, value, scope, workspaceId, missionId: author, updatedAt: at }: MemoryEntry): void {
      const missionId = scope === 'mission' ? author : null;
      if (workspaceId) state.ctxHook((hooks) => hooks.onMemorySet({ workspaceId, missionId, key, value, at }));
    },

    evolutionSettingsChanged(before: EvolutionSettings, after: EvolutionSettings): void {
      state.evoHookService((service) => service.recordSettingsChange(before, after));
    },

    missionCreated(mission: Mission): void {
      tellPlugins(() => ({ type: 'mission.created', mission: state.pluginHost.pluginMissionRef(mission) }));
    },

    missionRenamed(mission: Mission): void {
      tellPlugins(() => ({ type: 'mission.renamed', mission: state.pluginHost.pluginMissionRef(mission) }));
    },

    /** Nobody hears of one that has failed. */
    missionFinished(mission: Mission, { outcome, at }: { outcome: 'done' | 'aborted'; at: number }): void {
      const { id, workspaceId, abortedByBudget } = mission;
      state.ctxHook((hooks) => hooks.onMissionFinished({ workspaceId, mission, outcome, at }));
      state.evoHook((evidence) => evidence.onMissionFinished(id, outcome, abortedByBudget));
      tellPlugins(() => ({
        type: 'mission.finished',
        mission: state.pluginHost.pluginMissionRef(mission),
        status: mission.status,
        summary: mission.summary,
      }));
    },

    taskUpdated(task: Task): void {
      const { missionId } = task;
      tellContextEngine(missionId, (hooks, workspaceId) =>
        hooks.onTaskChanged({ workspaceId, missionId, task, at: now() }),
      );
    },

    paneCreated(pane: Pane): void {
      state.evoHook((evidence) => evidence.onPaneCreated(pane));
    },

    /** `cardIds`: the cards that it held; what it has cost and touched belongs to them. */
    paneClosed(pane: Pane, { cardIds, alone }: { cardIds: string[]; alone: boolean }): void {
      const { id, workspaceId, missionId } = pane;
      state.ctxHook((hooks) => hooks.onPaneClosed({ workspaceId, missionId, pane, cardIds, at: now() }));
      state.ctxHook(() => state.contextEngine?.forgetPane(id));
      // Agent evolution learns at the next start of a pane that goes with its whole mission or workspace.
      if (!alone) return;
      state.evoHook((evidence) => evidence.onPaneClosed(pane));
      state.maestros.news.paneClosed(pane);
    },

    paneStatusChanged(pane: Pane, previous: PaneStatus): void {
      state.evoHook((evidence) => evidence.onPaneStatus(pane, previous, pane.status));
      state.maestros.news.paneChanged(pane, previous);
    },

    paneMetricsChanged(pane: Pane, previous: PaneMetrics): void {
      state.evoHook((evidence) => evidence.onPaneMetrics(pane, previous, pane.metrics));
    },

    paneUsedTool({ id: paneId, workspaceId, missionId, engine }: Pane, tool: string, detail: string): void {
      if (!missionId || engine === 'maestro') return;
      state.ctxHook((hooks) => hooks.onPaneToolUse({ workspaceId, missionId, paneId, tool, detail, at: now() }));
    },

    paneMessaged(paneId: string, by: 'user' | 'maestro'): void {
      state.evoHook((evidence) => evidence.onPaneMessage(paneId, by));
    },

    /** The user's words have reached the maestro. */
    maestroMessaged(missionId: string): void {
      state.watchdog?.touch(missionId, 'user');
    },

    /** An agent of the mission has called a tool of the app. */
    appToolCalled(missionId: string): void {
      state.watchdog?.touch(missionId, 'mcp');
    },

    reported({ missionId, paneId, cardId, status, summary, needsDecision, createdAt: at }: InboxEntry): void {
      state.watchdog?.touch(missionId, 'report');
      state.evoHook((evidence) => evidence.onReport({ paneId, cardId, status }));
      const worksIn = state.board.isGatePane(missionId, paneId) ? null : (state.panes.findPane(paneId)?.cwd ?? null);
      tellContextEngine(missionId, (hooks, workspaceId) =>
        hooks.onReport({ workspaceId, missionId, paneId, worksIn, cardId, status, summary, needsDecision, at }),
      );
      state.maestros.heed(missionId);
    },

    columnsSet(missionId: string): void {
      tellPlugins(() => ({ type: 'board.columns_set', ...pluginBoard(missionId) }));
    },

    cardCreated(card: BoardCard): void {
      const { id, assigneePaneId } = card;
      if (assigneePaneId) state.evoHook((evidence) => evidence.onCardAssigned(id, assigneePaneId));
      tellContextEngineOfCard(card, 'created');
      tellPlugins(() => ({ type: 'board.card_created', ...pluginCard(card) }));
    },

    /** Also for a move within the card's column. `from` is missing when that column was. */
    cardMoved(
      card: BoardCard,
      { from, to, assigneeBefore }: { from: BoardColumn | undefined; to: BoardColumn; assigneeBefore: string | null },
    ): void {
      const { id: cardId, assigneePaneId } = card;
      const isNewColumn = from?.id !== to.id;
      if (isNewColumn) {
        const fromRole = from ? columnRole(from) : null;
        const toRole = roleOf(card); // a gate may have sent it elsewhere
        state.evoHook((evidence) => evidence.onCardMoved({ cardId, fromRole, toRole, assigneeBefore }));
      }
      if (assigneePaneId !== assigneeBefore) {
        state.evoHook((evidence) => evidence.onCardAssigned(cardId, assigneePaneId));
      }
      tellContextEngineOfCard(card, 'moved');
      if (!from || !isNewColumn) return;
      tellPlugins(() => ({
        type: 'board.card_moved',
        ...pluginCard(card),
        from: state.pluginHost.pluginColumnRef(from),
        to: state.pluginHost.pluginColumnRef(to),
      }));
    },

    /** `changed` names the fields as the card's activity does. */
    cardUpdated(card: BoardCard, changed: string[], { note, securityGate }: BoardCardPatch): void {
      const { id, missionId, assigneePaneId: holder } = card;
      if (changed.includes('assignee')) state.evoHook((evidence) => evidence.onCardAssigned(id, holder));
      if (securityGate?.status === 'passed' || securityGate?.status === 'failed') {
        const { status } = securityGate;
        const gatePaneId = state.board.isGatePane(missionId, holder) ? holder : null;
        state.evoHook((evidence) => evidence.onSecurityVerdict(id, status, gatePaneId));
      }
      tellContextEngineOfCard(card, 'updated');
      if (changed.length === 0 && !note) return;
      tellPlugins(() => ({ type: 'board.card_updated', ...pluginCard(card), changed, note: note || null }));
    },

    /** Another pane holds it at its gate, or nobody does. */
    cardRecovered(card: BoardCard, note: string): void {
      const { id, assigneePaneId } = card;
      state.evoHook((evidence) => evidence.onCardAssigned(id, assigneePaneId));
      tellPlugins(() => ({ type: 'board.card_updated', ...pluginCard(card), changed: ['assignee'], note }));
    },

    /** A card, and all that were below it. */
    cardsDeleted(missionId: string, cards: readonly BoardCard[], cardIds: string[]): void {
      const at = now();
      for (const card of cards) {
        tellContextEngine(missionId, (hooks, workspaceId) =>
          hooks.onCardChanged({ workspaceId, missionId, card, columnRole: null, change: 'deleted', at }),
        );
      }
      tellPlugins(() => ({
        type: 'board.card_deleted',
        mission: state.pluginHost.pluginMissionRefById(missionId),
        cardIds,
      }));
    },

    evidenceAttached(card: BoardCard, attachment: BoardAttachment): void {
      const { id: cardId, missionId } = card;
      const { at } = attachment;
      tellContextEngine(missionId, (hooks, workspaceId) =>
        hooks.onEvidence({ workspaceId, missionId, cardId, attachment, at }),
      );
      tellPlugins(() => ({ type: 'board.card_attached', ...pluginCard(card), attachment }));
    },

    questionAsked(card: BoardCard, question: BoardCardQuestion): void {
      tellPlugins(() => ({ type: 'board.card_question_asked', ...pluginCard(card), question }));
    },

    questionAnswered(card: BoardCard, question: BoardCardQuestion): void {
      tellPlugins(() => ({ type: 'board.card_question_answered', ...pluginCard(card), question }));
      state.watchdog?.touch(card.missionId, 'user');
    },

    questionSkipped({ missionId }: BoardCard): void {
      state.watchdog?.touch(missionId, 'user');
    },
  };
};

export type Observers = ReturnType<typeof createObservers>;
