import { isPersonsOwn, type Pane, type PaneMetrics, type PaneStatus } from '@halvek/shared/domain/pane';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { StateContext } from '../core/context.ts';
import { paneTotals } from '../costs/arithmetic.ts';
import { say } from '../texts.ts';
import { decide } from './checkpoint.ts';
import type { Panes } from './index.ts';
import type { PaneFacts } from './facts.ts';

/** Tools whose detail is the path of a file. */
const FILE_TOOLS = ['Read', 'Edit', 'Write', 'MultiEdit'];

export const paneEvents = (
  ctx: StateContext<'costs' | 'getSettings' | 'missions' | 'notify' | 'observers' | 'panes'>,
  facts: PaneFacts,
  applyPendingEffort: (paneId: string) => void,
): Pick<Panes, 'onPaneEvent' | 'maybeCheckpointNudge'> => {
  const { state, store } = ctx;

  const onStatus = (pane: Pane, status: PaneStatus) => {
    const previous = pane.status;
    pane.status = status;
    if (status !== previous) facts.paneStatusChanges.set(pane.id, (facts.paneStatusChanges.get(pane.id) ?? 0) + 1);
    state.observers.paneStatusChanged(pane, previous);
    if (status === 'idle') applyPendingEffort(pane.id);
  };

  const onMetrics = (pane: Pane, session: PaneMetrics) => {
    const previous = pane.metrics;
    pane.metrics = paneTotals(pane, session);
    state.costs.rollUpMissionCost(pane);
    state.observers.paneMetricsChanged(pane, previous);
  };

  const onToolUse = (pane: Pane, tool: string, detail: string) => {
    // A path that was cut short to fit names no file.
    if (FILE_TOOLS.includes(tool) && detail && !detail.endsWith('…')) {
      const files = facts.paneFilesTouched.get(pane.id) ?? new Set();
      facts.paneFilesTouched.set(pane.id, files.add(detail));
    }
    state.observers.paneUsedTool(pane, tool, detail);
  };

  const maybeCheckpointNudge = (pane: Pane) => {
    if (isPersonsOwn(pane)) return; // it has no card to note its work on
    // An agent comes to rest when its mission is stopped: the prompt would set it to work again.
    const mayBegin = () => !['paused', 'aborted'].includes(state.missions.findMission(pane.missionId)?.status ?? '');
    if (!mayBegin()) return;
    const { contextEngine, paneContextLimit } = state.getSettings();
    const decision = decide({
      enabled: contextEngine.checkpointNudge === true,
      isMaestro: pane.engine === 'maestro',
      status: pane.status,
      awaitsAnswer: () => state.panes.pendingPrompt(pane.id) !== null,
      contextTokens: pane.metrics.contextTokens,
      limit: paneContextLimit,
      nearLimitPct: contextEngine.paneNearLimitPct,
      alreadyNudged: facts.checkpointNudged.has(pane.id),
    });
    if (!decision.nudge) {
      if (decision.outcome === 'below_threshold') facts.checkpointNudged.delete(pane.id);
      return;
    }
    facts.checkpointNudged.add(pane.id);
    state.panes
      .sendToPane(pane.id, decision.prompt, { mayInterrupt: false, mayBegin })
      .then((delivery) => {
        if (delivery === 'busy' || delivery === 'asks') facts.checkpointNudged.delete(pane.id); // when it rests again
      })
      .catch((error) => console.error(`[panes] ${pane.label} was not told to save its work:`, error));
  };

  return {
    maybeCheckpointNudge,
    onPaneEvent(event) {
      const { paneId } = event;
      facts.paneActivityAt.set(paneId, ctx.now());
      if (event.type === 'data') {
        // The hot path: it changes no record and saves nothing.
        const offset = facts.paneOffsets.get(paneId) ?? 0;
        facts.paneOffsets.set(paneId, offset + event.chunk.length);
        return store.push('pane:event', { ...event, offset });
      }

      const pane = state.panes.findPane(paneId);
      let pushed: PaneEvent = event;
      if (pane && event.type === 'status') onStatus(pane, event.status);
      if (pane && event.type === 'metrics') {
        onMetrics(pane, event.metrics);
        pushed = { ...event, metrics: pane.metrics };
      }
      if (pane && event.type === 'tool_use') onToolUse(pane, event.tool, event.detail);
      if (event.type === 'prompt' && event.kind === 'password') {
        state.notify(say('needsPassword'), 'warn', { paneId });
      }
      const changed = event.type === 'status' || event.type === 'metrics' ? pane : undefined;
      store.changed({ show: { 'pane:event': pushed }, save: { panes: changed ? [paneId] : [] } });
      if (changed) maybeCheckpointNudge(changed);
    },
  };
};
