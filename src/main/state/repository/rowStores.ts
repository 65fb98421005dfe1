import { DatabaseSync } from 'node:sqlite';
import type { RowStores } from '../core/repository.ts';
import { createHarnessRows } from './harness.ts';
import { createJourneyRows } from './journeys.ts';
import { createMessageRows } from './messages.ts';
import { createMissionLists } from './missionLists.ts';
import { createTables } from './schema.ts';

/** What bots say and learn, and what is said and reported in missions. It is written row by row, at once, and never lies in the snapshot. */
export const createRowStores = (db: DatabaseSync): RowStores => ({
  ...createMessageRows(db),
  ...createHarnessRows(db),
  ...createJourneyRows(db),
  ...createMissionLists(db),
});

/** Row stores beside a repository without them: nothing outlives the process. */
export const createMemoryRowStores = (): RowStores => {
  const db = new DatabaseSync(':memory:');
  createTables(db);
  return createRowStores(db);
};
