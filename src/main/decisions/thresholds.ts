/** How sure the decision engine must be before its answers count. */
import { OVIX_MIN_GATE_THRESHOLD } from '../ovix/gate.ts';

/** Smaller numbers are no bars but mistakes. */
export const GATE_ENV_MIN = 0.01;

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

const warned = new Set<string>();
const warnThresholdOnce = (name: string, raw: string, problem: string) => {
  const key = `${name}=${raw}`;
  if (warned.has(key)) return;
  warned.add(key);
  console.warn(`[ovix] ${name}=${JSON.stringify(raw.slice(0, 40))} ${problem}`);
};

/** One bar, from the value of its environment variable. */
export const gateNum = (name: string, raw: string | undefined, fallback: number): number => {
  if (!raw?.trim()) return fallback;
  const value = Number(raw);
  if (!(value >= GATE_ENV_MIN && value <= 1)) {
    const problem = `is not a usable threshold (a number in 0.01..1) — ignored, running at the default ${fallback}`;
    warnThresholdOnce(name, raw, problem);
    return fallback;
  }
  if (value >= OVIX_MIN_GATE_THRESHOLD) return value;
  warnThresholdOnce(name, raw, `is below the shared gate floor — raised to ${OVIX_MIN_GATE_THRESHOLD}`);
  return OVIX_MIN_GATE_THRESHOLD;
};

/** `whichModelConfidence` is set by EVU_OVIX_WHICH_MODEL_CONFIDENCE, and so on. */
export const ovixMaestroThresholds = (env: NodeJS.ProcessEnv = process.env): MaestroThresholds =>
  Object.fromEntries(
    Object.entries(OVIX_MAESTRO_DEFAULT_THRESHOLDS).map(([field, fallback]) => {
      const name = `EVU_OVIX_${field.replace(/[A-Z]/g, '_$&').toUpperCase()}`;
      return [field, gateNum(name, env[name], fallback)];
    }),
  ) as MaestroThresholds;
