import type { Mission } from '@halvek/shared/domain/mission';
import type { MaestroExit, MaestroHandle, MaestroRegistry } from '../../maestro/contract.ts';
import type { WholeContext } from '../core/context.ts';
import type { MaestroNews } from './news.ts';
import type { BridgePort, MaestroPanesPort } from './ports.ts';
import { createMaestroRuns } from './run.ts';
import { createMaestroChoice, type MaestroChoice } from './select.ts';

/** Which agent program leads a mission, its run and its end. */
export interface Maestros extends MaestroChoice, MaestroRuns {}

export interface MaestroRuns {
  /** What each maestro has heard of its panes, and so what is news to it. */
  readonly news: MaestroNews;
  /** Until then every start of a mission fails. */
  attachOrchestration(
    registry: MaestroRegistry,
    bridge: BridgePort,
    maestroPanes: MaestroPanesPort | null,
    systemLocale: string,
  ): void;
  /**
   * Starts the mission's agent CLI. `resumeText` tells it where the work stands, and so many of the user's unheard
   * messages; it hears the others at once. When it can't start, the mission fails.
   */
  runMaestroMission(mission: Mission, resumeText?: string, resuming?: boolean, told?: number): Promise<Mission>;
  /** Tells the user of a mission that has failed in a start that nobody waits for. */
  maestroNotResumed(mission: Mission): void;
  /** Ends the mission's maestro, or its start, and never resumes it by itself. */
  stopMaestro(missionId: string): void;
  /** Whether a maestro that has just exited was killed from outside, and not too often lately. */
  shouldRespawnMaestro(missionId: string, handle: MaestroHandle, exit: Pick<MaestroExit, 'isKilled'>): boolean;
  liveMaestro(missionId: string): MaestroHandle | null;
  /** Opens its pane again if the person has closed it: who writes to it waits for an answer. */
  showMaestro(missionId: string): Promise<void>;
  /** Whether the user has written what the mission's maestro can't hear before its turn ends. */
  hasUnheard(missionId: string): boolean;
  /** Those messages, for the one who hands them over. */
  takeUnheard(missionId: string): string[];
  /** Whether the mission has a maestro that does nothing until it is told something. */
  isResting(missionId: string): boolean;
  /** Something has happened in the mission: a maestro that rests goes on soon, when it is news to it. */
  heed(missionId: string): void;
  /** Stops all, and waits until they are gone, but no longer than this. */
  stopAllMaestros(waitMs: number): Promise<void>;
}

export const createMaestros = (ctx: WholeContext): Maestros => ({
  ...createMaestroChoice(ctx),
  ...createMaestroRuns(ctx),
});
