/** Puts screenshots on the card that the work is about, so that they outlast the temporary file. */
import type { BoardCard } from '@halvek/shared/domain/board';
import type { AppState } from '../../state/index.ts';
import { say } from '../texts.ts';
import type { ToolCallContext } from '../tool.ts';

type Caller = Pick<ToolCallContext, 'missionId' | 'paneId'>;

/** Parts of the titles of columns in which cards are worked on or checked. */
const PROGRESS_COLUMN_HINTS = [
  'develop',
  'desenvolv',
  'andamento',
  'progress',
  'doing',
  'wip',
  'test',
  'qa',
  'review',
  'revisao',
];

export const isProgressColumnTitle = (title: string): boolean => {
  const plain = title.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
  return PROGRESS_COLUMN_HINTS.some((hint) => plain.includes(hint));
};

/** An executor's own cards; of a maestro's, the one in progress that was touched last. */
export const autoEvidenceTargets = (
  state: Pick<AppState, 'board' | 'get' | 'panes'>,
  { missionId, paneId }: Caller,
): Readonly<BoardCard>[] => {
  const { boardCards, boardColumns } = state.get();
  if (paneId !== null) {
    const owner = missionId ?? state.panes.findPane(paneId)?.missionId ?? null;
    return boardCards.filter((card) => card.assigneePaneId === paneId && (owner === null || card.missionId === owner));
  }
  if (missionId === null) return [];
  const progress = new Set(
    boardColumns
      .filter((column) => column.missionId === missionId && isProgressColumnTitle(column.title))
      .map(({ id }) => id),
  );
  return boardCards
    .filter((card) => card.missionId === missionId && progress.has(card.columnId))
    .toSorted((a, b) => b.updatedAt - a.updatedAt || b.createdAt - a.createdAt)
    .slice(0, 1);
};

/** Gives back the ids of the cards that have got the file. It never fails: the screenshot itself has succeeded. */
export const attachAutoEvidence = async (
  state: Pick<AppState, 'board' | 'get' | 'panes'>,
  caller: Caller,
  tool: string,
  path: string,
): Promise<string[]> => {
  const actor = caller.paneId === null ? 'maestro' : (state.panes.findPane(caller.paneId)?.label ?? caller.paneId);
  const title = say('evidenceTitle', { tool, time: new Date().toISOString() });
  const attached: string[] = [];
  for (const { id } of autoEvidenceTargets(state, caller)) {
    try {
      await state.board.boardCardAttach(id, path, title, actor);
      state.board.boardCardUpdate(id, { note: say('evidenceNote', { tool }) }, actor);
      attached.push(id);
    } catch (error) {
      console.error(`[auto-evidence] failed to attach "${path}" to card ${id}:`, error);
    }
  }
  return attached;
};
