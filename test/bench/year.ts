import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { aCard, aColumn, aMission } from '../../src/main/state/testRecords.ts';

export const MISSIONS = 200;
const CARDS_EACH = 50;

/** What a year of daily use leaves: 200 missions with 10,000 cards of 1.8 KB. Card `m3-7` stands in column `m3-Backlog`. */
export const aYear = (): Pick<AppSnapshot, 'missions' | 'boardColumns' | 'boardCards'> => {
  const ids = Array.from({ length: MISSIONS }, (_, n) => `m${n}`);
  const words = (length: number) => 'The page loads its list and shows it. '.repeat(length).slice(0, length);
  return {
    missions: ids.map((id) => aMission({ id, status: 'done' })),
    boardColumns: ids.flatMap((missionId) =>
      ['Backlog', 'Later', 'In development', 'Bugs', 'Done'].map((title, order) =>
        aColumn({ id: `${missionId}-${title}`, missionId, title, order }),
      ),
    ),
    boardCards: ids.flatMap((missionId) =>
      Array.from({ length: CARDS_EACH }, (_, order) =>
        aCard({
          id: `${missionId}-${order}`,
          missionId,
          columnId: `${missionId}-${order < 10 ? 'Backlog' : 'Done'}`,
          order: order < 10 ? order : order - 10,
          description: words(500),
          docs: words(400),
          activity: Array.from({ length: 6 }, (_, at) => ({ at, actor: 'maestro', message: words(60) })),
        }),
      ),
    ),
  };
};
