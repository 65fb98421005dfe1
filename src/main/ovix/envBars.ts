import { OVIX_MIN_GATE_THRESHOLD } from './gate.ts';

/** Smaller numbers are no bars but mistakes. */
const GATE_ENV_MIN = 0.01;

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

/** A value that is no number in this range gives the default, silently. */
export const numberFromEnv = (name: string, fallback: number, min: number, max: number, env = process.env): number => {
  const value = Number(env[name]?.trim() || NaN);
  return value >= min && value <= max ? Math.round(value) : fallback;
};
