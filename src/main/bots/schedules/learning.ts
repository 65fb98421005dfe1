import type { AppState } from '../../state/index.ts';
import { HarnessEngine } from '../harness/engine.ts';
import { botOperations } from '../journeys/botOperations.ts';
import { personOperations } from '../journeys/personOperations.ts';
import { JourneyRows } from '../journeys/rows.ts';
import { JourneyTurns } from '../journeys/turns.ts';
import { RunNumbers } from './runNumbers.ts';

/** What schedules keep from run to run: their notes, and their boards. */
export const createLearning = (state: Pick<AppState, 'botHarnesses' | 'botJourneys' | 'bots'>) => {
  const numbers = new RunNumbers(state);
  const harness = new HarnessEngine(state, numbers);
  const rows = new JourneyRows(state, numbers);
  const turns = new JourneyTurns(state.bots, rows);
  return {
    harness,
    turnHooks: [harness, turns],
    forPerson: personOperations(rows),
    forBot: botOperations(rows, turns),
  };
};
export type Learning = ReturnType<typeof createLearning>;
