import { terminalTraits } from '@halvek/adapters/specs';
import type { BotUsage } from '@halvek/shared/domain/bot/conversation';
import type { BotAdapter } from '@halvek/shared/domain/bot/model';
import { BUDGET_ABORT_SUMMARY } from '@halvek/shared/domain/mission';
import { ClosedPanes, emptyMetrics, isExecutorOf, type Pane } from '@halvek/shared/domain/pane';
import { isView } from '../../panes/agentScreen.ts';
import type { StateContext } from '../core/context.ts';
import { addRequest, isOverBudget, keepUsage, missionTotals, type RequestUsage, retireSpend } from './arithmetic.ts';

/** What panes and missions have cost, and the ceiling of a mission. */
export interface Costs {
  /** Adds up the mission of the pane anew and stops it at its ceiling. */
  rollUpMissionCost(pane: Pane): void;
  /**
   * Moves the pane's spend into its mission, in the same step in which the pane leaves the list. True: the mission has
   * changed and has to be saved with the panes.
   */
  retirePaneSpend(pane: Pane): boolean;
  /**
   * Interrupts a mission's executors, also those that are just being told to work; nothing is closed. At its ceiling, the
   * person's own agents stop too, as the mission pays for them.
   */
  haltExecutorSpend(missionId: string): Promise<void>;
  /** `closed`: the pane as it was, if the person has closed it meanwhile. */
  applyMaestroUsage(paneId: string, usage: RequestUsage, closed?: Pane): void;
  /** Counts a request of the assistant's pane. */
  applyPaneUsage(paneId: string, usage: RequestUsage): void;
  /** Adds a turn of a bot to the sums over all work, where closed panes are. */
  countBotTurn(adapter: BotAdapter, model: string, usage: BotUsage): void;
}

type Uses = 'maestros' | 'missions' | 'missionUsageSampler' | 'notify' | 'panes';

export const createCosts = (ctx: StateContext<Uses>): Costs => {
  const { state, store } = ctx;

  const rollUpMissionCost = (pane: Pane) => {
    const mission = state.missions.findMission(pane.missionId);
    if (!mission) return;
    Object.assign(mission, missionTotals(mission, store.snapshot.panes));
    state.missionUsageSampler?.sampleMission(mission);
    if (!isOverBudget(mission)) return void state.missions.missionChanged(mission);
    state.notify(state.missions.budgetBlockedMessage(), 'warn', { missionId: mission.id }); // else its pane falls silent
    state.missions
      .abortMission(mission.id, BUDGET_ABORT_SUMMARY, true)
      .catch((error) => console.error(`[costs] mission ${mission.id} did not stop at its ceiling:`, error));
  };

  /** The maestro works on without its pane: its mission pays, and is stopped at its ceiling. */
  const applyUnseenUsage = (pane: Pane, usage: RequestUsage) => {
    const request = { ...pane, metrics: addRequest(emptyMetrics(), usage, pane.model) };
    if (!keepUsage(store.snapshot.closedPanes, request)) return;
    const mission = retireSpend(store.snapshot.missions, request);
    store.changed({ show: ['closedPanes'], save: { meta: 'all', missions: mission ? [mission.id] : [] } });
    rollUpMissionCost(request);
  };

  const applyUsage = (paneId: string, usage: RequestUsage, closed?: Pane) => {
    const pane = state.panes.findPane(paneId);
    if (!pane) return closed && applyUnseenUsage(closed, usage);
    pane.metrics = addRequest(pane.metrics, usage, pane.model);
    const event = { type: 'metrics', paneId, metrics: pane.metrics } as const;
    store.changed({ show: { 'pane:event': event }, save: { panes: [paneId] } });
    if (pane.engine === 'maestro' && usage.model && usage.model !== pane.model) {
      pane.model = usage.model; // the CLI may run another than it was asked for
      store.changed({ show: ['panes'], save: { panes: [paneId] } });
    }
    rollUpMissionCost(pane);
  };

  return {
    rollUpMissionCost,
    retirePaneSpend: (pane) => retireSpend(store.snapshot.missions, pane) !== undefined,
    async haltExecutorSpend(missionId) {
      /**
       * A question costs nothing. Below a view that the person has left open, or once he has answered, the agent works on,
       * and Claude Code does so as soon as its usage limit is reset.
       */
      const asks = ({ id, status }: Pane) => {
        const prompt = state.panes.pendingPrompt(id);
        return status === 'waiting_for_input' && prompt !== null && !isView(prompt) && !prompt.isLimit;
      };
      const isAtCeiling = state.missions.findMission(missionId)?.abortedByBudget === true;
      const panes = store.snapshot.panes.filter((pane) => {
        // An idle shell may run what the person has started.
        if (terminalTraits(pane.adapter).isPlain) return isExecutorOf(pane, missionId) && pane.status === 'thinking';
        const spends = isAtCeiling && pane.missionId === missionId && pane.engine !== 'maestro';
        return (spends || state.maestros.news.worksFor(pane, missionId)) && !asks(pane);
      });
      const mustRest = () => state.missions.findMission(missionId)?.status === 'aborted';
      await Promise.allSettled(panes.map(({ id }) => ctx.panes.interrupt(id, mustRest)));
    },
    applyMaestroUsage: applyUsage,
    applyPaneUsage: applyUsage,
    countBotTurn(adapter, model, usage) {
      const turn = ClosedPanes.parse({ adapter, engine: 'real', model, metrics: { ...emptyMetrics(), ...usage } });
      if (!keepUsage(store.snapshot.closedPanes, turn)) return;
      store.changed({ show: ['closedPanes'], save: { meta: 'all' } });
    },
  };
};
