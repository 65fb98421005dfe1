import type { Mission } from '@halvek/shared/domain/mission';
import type { StateContext } from '../core/context.ts';
import { BoardError } from '../core/errors.ts';
import type { Board } from './index.ts';

type Checks = Pick<
  Board,
  | 'findBoardCard'
  | 'requireBoardCard'
  | 'requireBoardColumn'
  | 'requireBoardParent'
  | 'requireBoardAssignee'
  | 'requireBoardQuestion'
>;

export const badParent = (message: string) => new BoardError('BOARD_BAD_PARENT', message);

export const requireMission = ({ state }: StateContext<'missions'>, missionId: string): Mission => {
  const mission = state.missions.findMission(missionId);
  if (mission) return mission;
  throw new BoardError('NO_MISSION', `Mission "${missionId}" does not exist.`);
};

export const boardChecks = ({ state, store: { snapshot } }: StateContext<'board'>): Checks => ({
  findBoardCard: (cardId) => snapshot.boardCards.find(({ id }) => id === cardId),

  requireBoardCard(cardId) {
    const card = state.board.findBoardCard(cardId);
    if (!card) throw new BoardError('NO_CARD', `Board card "${cardId}" does not exist.`);
    return card;
  },

  requireBoardColumn(missionId, columnId) {
    const column = snapshot.boardColumns.find((other) => other.id === columnId && other.missionId === missionId);
    if (!column) throw new BoardError('NO_COLUMN', `Column "${columnId}" does not exist on this mission's board.`);
    return column;
  },

  requireBoardParent(missionId, parentId) {
    const parent = state.board.findBoardCard(parentId);
    if (parent?.missionId !== missionId) {
      throw badParent(`Parent card "${parentId}" does not exist on this mission's board.`);
    }
    if (parent.type === 'subtask') {
      throw badParent('A subtask cannot have children — nest under a story or task.');
    }
  },

  requireBoardAssignee(missionId, paneId) {
    if (snapshot.panes.some((pane) => pane.id === paneId && pane.missionId === missionId)) return;
    throw new BoardError('BOARD_BAD_ASSIGNEE', `Pane "${paneId}" is not an executor of this mission.`);
  },

  requireBoardQuestion(card, questionId) {
    const question = card.questions.find(({ id }) => id === questionId);
    if (question) return question;
    throw new BoardError('NO_QUESTION', `Question "${questionId}" does not exist on card "${card.id}".`);
  },
});
