import { randomUUID } from 'node:crypto';
import type { BoardColumn } from '@halvek/shared/domain/board';
import { inferColumnRole } from '@halvek/shared/domain/columnRole';
import type { StateContext } from '../core/context.ts';
import { BoardError } from '../core/errors.ts';
import { requireMission } from './checks.ts';
import type { Board } from './index.ts';

/** In board order. */
export const columnsOf = (columns: readonly BoardColumn[], missionId: string): BoardColumn[] =>
  columns.filter((column) => column.missionId === missionId).sort((a, b) => a.order - b.order);

export const boardColumns = (ctx: StateContext<'missions' | 'observers'>): Pick<Board, 'boardColumnsSet'> => ({
  boardColumnsSet(missionId, columns, actor) {
    const { state, store } = ctx;
    const { snapshot } = store;
    requireMission(ctx, missionId);

    const oldIds = new Map(columnsOf(snapshot.boardColumns, missionId).map(({ id, title }) => [title, id]));
    const created = columns.map((column, order): BoardColumn => {
      const { title, role } = typeof column === 'string' ? { title: column } : column;
      const id = oldIds.get(title) ?? randomUUID();
      oldIds.delete(title);
      return { id, missionId, title, order, role: role ?? inferColumnRole(title) };
    });
    const [first] = created;
    if (!first) throw new BoardError('BOARD_NO_COLUMNS', 'A board needs at least one column.');

    snapshot.boardColumns = [...snapshot.boardColumns.filter((column) => column.missionId !== missionId), ...created];
    const kept = new Set(created.map(({ id }) => id));
    const at = ctx.now();
    const stranded = snapshot.boardCards.filter((card) => card.missionId === missionId && !kept.has(card.columnId));
    for (const card of stranded) {
      card.columnId = first.id;
      card.updatedAt = at;
      card.activity.push({ at, actor, message: `moved to "${first.title}" (columns redefined)`, kind: 'move' });
    }
    store.changed({
      show: ['boardColumns', 'boardCards'],
      save: { boardColumns: 'all', boardCards: stranded.map(({ id }) => id) },
    });
    state.observers.columnsSet(missionId);
    return created;
  },
});
