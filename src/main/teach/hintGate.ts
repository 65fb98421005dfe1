/** How sure, and how quick, the decision service must be for a bot to be pointed to a skill. */
import { gateNum, numberFromEnv } from '../ovix/envBars.ts';

export const SKILL_ASK_DEADLINE_MS = 3000;

export const ovixSkillGate = (env = process.env) => {
  const bar = (name: string, fallback: number) => gateNum(name, env[name], fallback);
  return {
    whichSkillConfidence: bar('EVU_OVIX_WHICH_SKILL_CONFIDENCE', 0.85),
    skillFitsGuard: bar('EVU_OVIX_SKILL_FITS_GUARD', 0.7),
    alsoSkillNoul: bar('EVU_OVIX_ALSO_SKILL_NOUL', 0.9),
    waitMs: numberFromEnv('EVU_OVIX_SKILL_WAIT_MS', 1500, 100, SKILL_ASK_DEADLINE_MS, env),
  };
};
