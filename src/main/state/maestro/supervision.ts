import type { Mission } from '@halvek/shared/domain/mission';
import type { Pane } from '@halvek/shared/domain/pane';
import type { Decision } from '../../maestro/render/openQuestion.ts';

/** Looks at the missions from time to time, between its start and its stop. */
interface Clock {
  start(): void;
  stop(): void;
}

/** Notices a mission that has stopped moving. */
export interface MissionWatchdogPort extends Clock {
  touch(missionId: string, source?: 'mcp' | 'user' | 'report'): void;
  askUser(missionId: string, decision: Decision): void;
  forget(missionId: string): void;
  /** The maestro's question that the user has not answered yet. */
  pendingDecision(missionId: string): Decision | null;
}

/** Finds cards at a gate whose reviewer is gone or stuck, and gives them to another. */
export interface QaRecoveryPort extends Clock {
  tick(): unknown;
  isQuarantined(pane: Pane): boolean;
}

/** Reads what a mission uses of the subscriptions' windows; not more often than it wants to. */
export interface MissionUsageSamplerPort extends Clock {
  sampleMission(mission: Mission): unknown;
}
