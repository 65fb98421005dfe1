/** A state with one bot and one schedule that has its thread, on a clock that the test moves. */
import { onTestFinished, vi } from 'vitest';
import { testState } from '../../state/testing.ts';
import type { BotRunEnding, BotSendInput } from '../contract.ts';
import { createLearning } from './learning.ts';
import { missingFor } from './missing.ts';
import { BotScheduler } from './scheduler.ts';

export const HOUR = 3_600_000;

export const testSchedule = () => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 1) });
  onTestFinished(() => void vi.useRealTimers());
  const { state, pushed, repo } = testState();
  const learning = createLearning(state);
  const ends: ((ending: BotRunEnding) => void)[] = [];
  const send = vi.fn<(input: BotSendInput) => Promise<{ runId: string; messageId: string }>>(async () => {
    return { runId: `run-${ends.length}`, messageId: '' };
  });
  const createScheduler = () =>
    new BotScheduler({
      records: state.bots,
      journeys: state.botJourneys,
      bots: { send, runEnding: () => new Promise((end) => ends.push(end)) },
      durably: (run) => state.durably(run),
      missingFor: (runId) => missingFor(state, runId),
      recordHarnessRun: (...run) => learning.harness.recordRun(...run),
      correctHarnessRun: (...run) => learning.harness.correctRun(...run),
    });
  const scheduler = createScheduler();
  const botId = state.bots.createBot({ name: 'Scout' }).id;
  const input = {
    botId,
    name: 'Leads',
    briefing: 'Find leads',
    every: { value: 1, unit: 'hours' },
    enabled: true,
  } as const;
  const conversationId = state.bots.createBotConversation(botId).id;
  const { id } = state.bots.upsertBotSchedule({ ...scheduler.create(input), conversationId });
  const row = () => state.bots.getBotSchedule(id)!;
  const restart = () => createScheduler().start();
  return { ...learning, state, repo, pushed, scheduler, restart, send, ends, input, botId, conversationId, id, row };
};
