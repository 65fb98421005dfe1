/** What a person can do with a mission, by its status and its board. */
import { type BoardCard, type BoardColumn, openBoardCards } from '@halvek/shared/domain/board';
import {
  type Mission,
  MISSION_ENDED,
  MISSION_LIVE_STATUSES,
  missionResumable,
  missionStoppedByBudget,
} from '@halvek/shared/domain/mission';
import type { Pane } from '@halvek/shared/domain/pane';

export interface MissionFlags {
  running: boolean;
  openCards: number;
  resumable: boolean;
  stoppedByBudget: boolean;
  archivable: boolean;
  closable: boolean;
  /** The maestro waits for the answer whether to close. */
  closeAsked: boolean;
  /** Whether the panel has a field for the maestro. While it works without a question, that of its pane is enough, if there. */
  writable: boolean;
}

export const missionFlags = (
  mission: Mission,
  columns: readonly BoardColumn[],
  cards: readonly BoardCard[],
  panes: readonly Pane[],
): MissionFlags => {
  const { status } = mission;
  const ended = MISSION_ENDED.includes(status);
  const closable = MISSION_LIVE_STATUSES.includes(status);
  const closeAsked = closable && mission.closeAskedAt !== null;
  const stoppedByBudget = missionStoppedByBudget(mission);
  const running = status === 'planning' || status === 'running';
  const hasMaestroPane = panes.some(({ engine, missionId }) => engine === 'maestro' && missionId === mission.id);
  return {
    running,
    openCards: openBoardCards(mission.id, columns, cards).length,
    resumable: missionResumable(mission, columns, cards) && !stoppedByBudget, // a higher budget continues that one
    stoppedByBudget,
    archivable: ended && !mission.archived, // its panel stays open
    closable,
    closeAsked,
    writable:
      mission.maestro !== 'mock' &&
      (status === 'paused' || closeAsked || ((ended || (running && !hasMaestroPane)) && !mission.skillReview)),
  };
};
