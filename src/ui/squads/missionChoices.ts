/** What a mission can start with; a mission that is started by voice takes the same defaults. */
import type { Effort } from '@halvek/shared/domain/adapter';
import type { MissionMode } from '@halvek/shared/domain/mission';
import type { Squad } from '@halvek/shared/domain/squad';

export const MODES = ['free', 'squad', 'agentic'] as const satisfies readonly MissionMode[];
export const DEFAULT_MISSION_CAP = 5; // US dollars
export const CAPS = [null, 1, DEFAULT_MISSION_CAP, 20] as const; // null: no cap
export const E2E_OPTIONS = [false, true] as const;
export const EFFORT_LEVELS = ['low', 'medium', 'high'] as const satisfies readonly Effort[];
export const EFFORT_OPTIONS = [null, ...EFFORT_LEVELS] as const; // null: what the squad has

/** End-to-end tests are run by the agent that reviews. */
export const squadHasQa = (squad: Pick<Squad, 'agentIds'>): boolean => squad.agentIds.includes('reviewer');
