import type { AdmissionFrame, DecisionSite, PaneDecisions } from '../../decisions/contract.ts';
import type { AdmissionRequest, AdmissionVerdict } from '../../machineMemory/admission.ts';
import type { MemorySnapshot } from '../../machineMemory/governor.ts';
import type { AppState } from '../../state/index.ts';
import { ToolRefusal } from './refusal.ts';
import type { ToolServices } from './services.ts';

/** Keeps new panes from taking the memory that the running ones need. What fails here lets the pane open. */
export const memoryGates = (state: Pick<AppState, 'getSettings'>, { memoryGovernor, decisionLog }: ToolServices) => ({
  /** Refuses a pane for which there is no room. `decision` may hold back one that would fit. */
  memoryGate: async (
    request: AdmissionRequest,
    decision?: { by: PaneDecisions; frame: AdmissionFrame; site: DecisionSite },
  ): Promise<void> => {
    const governor = memoryGovernor?.();
    if (!governor || state.getSettings().paneMemoryGateDisabled) return;
    let verdict: AdmissionVerdict;
    try {
      verdict = await governor.admit(request);
    } catch (error) {
      console.error('[memory-gate] admit() threw — allowing the pane through:', error);
      return;
    }
    if (decision) {
      try {
        const result = await decision.by.admitPane({ ...decision.frame, policy: verdict });
        decisionLog?.recordPaneAdmission(decision.site, result);
        verdict = result.verdict;
      } catch (error) {
        console.error('[memory-gate] admitPane() threw — falling back to the deterministic verdict:', error);
      }
    }
    if (verdict.admit) return;
    const { reason, suggestion, estimateBytes, headroomBytes, pressure } = verdict;
    throw new ToolRefusal('INSUFFICIENT_MEMORY', reason, { suggestion, estimateBytes, headroomBytes, pressure });
  },

  safeMemorySnapshot: async (): Promise<MemorySnapshot | null> => {
    try {
      return (await memoryGovernor?.()?.snapshot()) ?? null;
    } catch (error) {
      console.error('[memory-gate] snapshot() threw — reporting without memory numbers:', error);
      return null;
    }
  },
});
