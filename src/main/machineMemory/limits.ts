import { DEFAULT_CRITICAL_PCT, DEFAULT_RESERVE_BYTES, DEFAULT_TIGHT_PCT } from './admission.ts';

/** When memory counts as short. A value that is absent or makes no sense gives the usual one, without a warning. */
const read = (text: string | undefined, usual: number, makesSense: (value: number) => boolean): number => {
  const value = text?.trim() ? Number(text) : NaN;
  return Number.isFinite(value) && makesSense(value) ? value : usual;
};

export const memoryEnvPct = (text: string | undefined, usual: number): number =>
  read(text, usual, (value) => value > 0 && value < 1);
export const memoryEnvBytes = (text: string | undefined, usual: number): number =>
  read(text, usual, (value) => value >= 0);

export const memoryLimits = (env: NodeJS.ProcessEnv) => ({
  tightPct: memoryEnvPct(env.EVU_MEMORY_TIGHT_PCT, DEFAULT_TIGHT_PCT),
  criticalPct: memoryEnvPct(env.EVU_MEMORY_CRITICAL_PCT, DEFAULT_CRITICAL_PCT),
  reserveBytes: memoryEnvBytes(env.EVU_MEMORY_RESERVE_BYTES, DEFAULT_RESERVE_BYTES),
});
