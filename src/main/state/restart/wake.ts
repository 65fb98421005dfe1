import type { Pane } from '@halvek/shared/domain/pane';
import type { StateContext } from '../core/context.ts';
import { say } from '../texts.ts';

type Uses = 'getSettings' | 'memoryGovernor' | 'notify';

/** Lets a dormant pane start its program when there is memory for it. A refusal is told once until it is let in. */
export const createWakeGate = ({ state, store }: StateContext<Uses>): ((pane: Pane) => Promise<boolean>) => {
  const wakeRefusedNotified = new Set<string>();
  return async (pane) => {
    if (!state.memoryGovernor || state.getSettings().paneMemoryGateDisabled) return true;
    const paneKind = pane.adapter === 'shell' ? 'shell' : 'agent';
    let verdict;
    try {
      verdict = await state.memoryGovernor.admit({ adapter: pane.adapter, model: pane.model, paneKind });
    } catch (error) {
      console.error('[panes] the memory check failed; starting the pane without it:', error);
      return true;
    }
    if (verdict.admit) {
      wakeRefusedNotified.delete(pane.id);
      return true;
    }
    if (!wakeRefusedNotified.has(pane.id)) {
      wakeRefusedNotified.add(pane.id);
      const text = say('noMemoryToWake', {
        label: pane.label,
        reason: verdict.reason,
        suggestion: verdict.suggestion,
      }).trim();
      state.notify(text, 'warn', { paneId: pane.id, ...(pane.missionId && { missionId: pane.missionId }) });
      store.push('pane:event', { type: 'error', paneId: pane.id, message: text }); // the window shows no notices
    }
    return false;
  };
};
