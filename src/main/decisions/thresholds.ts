/** How sure the decision engine must be before its answers count. */
import { gateNum } from '../ovix/envBars.ts';

export const OVIX_MAESTRO_DEFAULT_THRESHOLDS = {
  whichModelConfidence: 0.85,
  modelFitsGuard: 0.5,
  whichAgentConfidence: 0.85,
  anyAgentSuitableGuard: 0.7,
  nextActionConfidence: 0.85,
  nextActionGuard: 0.7,
  taskDifficultyConfidence: 0.6, // nothing acts on it
  admitPaneConfidence: 0.85,
  wouldExhaustMemoryGuard: 0.7,
};
export type MaestroThresholds = typeof OVIX_MAESTRO_DEFAULT_THRESHOLDS;

/** `whichModelConfidence` is set by EVU_OVIX_WHICH_MODEL_CONFIDENCE, and so on. */
export const ovixMaestroThresholds = (env: NodeJS.ProcessEnv = process.env): MaestroThresholds =>
  Object.fromEntries(
    Object.entries(OVIX_MAESTRO_DEFAULT_THRESHOLDS).map(([field, fallback]) => {
      const name = `EVU_OVIX_${field.replace(/[A-Z]/g, '_$&').toUpperCase()}`;
      return [field, gateNum(name, env[name], fallback)];
    }),
  ) as MaestroThresholds;
