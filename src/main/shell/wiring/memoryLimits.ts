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
  tightPct: memoryEnvPct(env.EVU_MEMORY_TIGHT_PCT, 0.25),
  criticalPct: memoryEnvPct(env.EVU_MEMORY_CRITICAL_PCT, 0.12),
  reserveBytes: memoryEnvBytes(env.EVU_MEMORY_RESERVE_BYTES, 1.5 * 1024 ** 3),
});
