import { onResume } from '../../../runtime/onResume.ts';
import type { BotRuns, BotSeams } from '../../bots/contract.ts';
import { OptOuts } from '../../bots/journeys/optOuts.ts';
import { optOutNews, optOutTool } from '../../bots/journeys/optOutTool.ts';
import { journeyTools } from '../../bots/journeys/tools.ts';
import { scheduleOfConversation } from '../../bots/schedules/find.ts';
import { scheduleHandlers } from '../../bots/schedules/handlers.ts';
import { missingFor } from '../../bots/schedules/missing.ts';
import { scheduleNews } from '../../bots/schedules/news.ts';
import { BotScheduler } from '../../bots/schedules/scheduler.ts';
import { lazy } from '../../common/lazy.ts';
import type { AppState } from '../../state/index.ts';

/** Bots that run by themselves. Notes and boards are loaded with the first run, or the first look at them. */
export const wireSchedules = (state: AppState, bots: BotRuns) => {
  const learning = lazy(async () => (await import('../../bots/schedules/learning.ts')).createLearning(state));
  const scheduler = new BotScheduler({
    records: state.bots,
    journeys: state.botJourneys,
    bots,
    durably: (run) => state.durably(run),
    missingFor: (runId) => missingFor(state, runId),
    recordHarnessRun: (...run) => void learning().then(({ harness }) => harness.recordRun(...run)),
    correctHarnessRun: (...run) => void learning().then(({ harness }) => harness.correctRun(...run)),
  });
  const optOuts = new OptOuts(state);
  const stopHearing = onResume(() => scheduler.arm());
  const seams = {
    turnHooks: async (conversationId) =>
      scheduleOfConversation(state.bots, conversationId) ? (await learning()).turnHooks : [],
    news: (turn) => [...scheduleNews(state.bots, turn), ...optOutNews(optOuts)],
    afterBotDeleted: (schedules) => scheduler.afterRemoval(schedules),
  } satisfies BotSeams;
  return {
    seams,
    handlers: scheduleHandlers(state.bots, scheduler, learning, optOuts),
    tools: () => [
      ...journeyTools(
        bots.liveTurn,
        async () => (await learning()).forBot,
        (botId) => scheduleOfConversation(state.bots, bots.conversationOf(botId) ?? '') !== undefined,
      ),
      optOutTool(optOuts, state.bots, bots),
    ],
    /** Once the window is there: an overdue run fires at once, and its web tools need it. */
    start: () => scheduler.start(),
    stop: () => {
      stopHearing();
      scheduler.stop();
    },
  };
};
