/** Two bots write to their customers once a week. Each does what it reads: the app alone keeps the days and the people. */
import { onTestFinished, expect, test, vi } from 'vitest';
import { testState } from '../../state/testing.ts';
import type { BotRunEnding, BotSendInput, LiveTurn } from '../contract.ts';
import { OptOuts } from '../journeys/optOuts.ts';
import { optOutTool } from '../journeys/optOutTool.ts';
import { createLearning } from './learning.ts';
import { missingFor } from './missing.ts';
import { BotScheduler } from './scheduler.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const LETTERS = ['Welcome', 'Offer', 'Question'];
const CUSTOMERS: Record<string, string[]> = {
  Ada: ['ana@site.com', 'carla@site.com'],
  Flora: ['ben@site.com', 'carla@site.com'],
};

test('in three weeks, each letter goes out once, on its day, and none to somebody who wants no more', async () => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 5, 9) });
  onTestFinished(() => void vi.useRealTimers());
  const begun = Date.now();
  const { state } = testState();
  const letters: string[] = [];
  const turnOf = (botId: string, conversationId: string, runId: string) =>
    ({ botId, conversationId, runId, delegationId: null }) as LiveTurn;

  /** The app from one start to its quit. */
  const start = () => {
    const { forBot, forPerson, turnHooks, harness } = createLearning(state);
    const endings = new Map<string, Promise<BotRunEnding>>();
    let hasQuit = false;

    const write = async ({ conversationId, trigger = 'chat' }: BotSendInput, runId: string): Promise<BotRunEnding> => {
      const { botId } = state.bots.getBotConversation(conversationId)!;
      const { name } = state.bots.requireBot(botId);
      const turn = turnOf(botId, conversationId, runId);
      await vi.advanceTimersByTimeAsync(0);
      const told = turnHooks.map((hook) => hook.beginTurn({ runId, conversationId, trigger })).join('\n');
      await new Promise((resolve) => setTimeout(resolve, 5 * MINUTE)); // it reads its mail first
      if (hasQuit) return { status: 'canceled', errorCode: null, errorMessage: null, toolUses: 1 };
      const send = (key: string, letter: string) => {
        const result = forBot.botRecord(turn, { key, type: 'action', text: letter }) as { ok: boolean };
        if (result.ok) letters.push(`day ${Math.floor((Date.now() - begun) / DAY)}: ${name}, ${letter} to ${key}`);
      };
      if (told.includes('can keep a BOARD')) {
        forBot.botSetPlaybook(turn, { stages: LETTERS.map((letter) => ({ name: letter, waitHours: 7 * 24 })) });
        for (const key of CUSTOMERS[name]!) {
          forBot.botTrack(turn, { key, label: key });
          send(key, 'Welcome');
        }
      }
      for (const [, key, stage] of told.matchAll(/^- (\S+) · .* · stage (\w+) for/gm)) {
        const letter = LETTERS[LETTERS.findIndex((one) => one.toLowerCase() === stage) + 1]!;
        const moved = forBot.botAdvance(turn, { key: key!, toStage: letter.toLowerCase() }) as { ok: boolean };
        if (moved.ok) send(key!, letter);
      }
      for (const hook of turnHooks) hook.endTurn(runId, { status: 'ok', text: '' });
      return { status: 'complete', errorCode: null, errorMessage: null, toolUses: 1 };
    };

    const scheduler = new BotScheduler({
      records: state.bots,
      journeys: state.botJourneys,
      bots: {
        async send(input) {
          const runId = crypto.randomUUID();
          endings.set(runId, write(input, runId));
          return { runId, messageId: runId };
        },
        runEnding: (runId) => endings.get(runId)!,
      },
      durably: (run) => state.durably(run),
      missingFor: (runId) => missingFor(state, runId),
      recordHarnessRun: (...run) => harness.recordRun(...run),
      correctHarnessRun: (...run) => harness.correctRun(...run),
    });
    scheduler.start();
    return { scheduler, forPerson, quit: () => ((hasQuit = true), scheduler.stop()) };
  };

  let app = start();
  const every = { value: 7, unit: 'days' } as const;
  const schedules = Object.keys(CUSTOMERS).map((name) => {
    const botId = state.bots.createBot({ name }).id;
    return app.scheduler.create({ botId, name: 'Letters', briefing: 'Write to them', every, enabled: true });
  });
  for (const { id } of schedules) await app.scheduler.runNow(id);
  await vi.advanceTimersByTimeAsync(2 * DAY);

  // Told in Ada's chat, while Flora has her on her list too.
  const turn = turnOf(schedules[0]!.botId, 'chat', 'chat');
  const tool = optOutTool(new OptOuts(state), state.bots, { activeRuns: () => [], liveTurn: () => turn });
  const context = { caller: 'bot', botId: turn.botId, missionId: null, paneId: null, server: null } as const;
  expect(tool.handler({ keys: ['carla@site.com'], change: 'add' }, context)).toMatchObject({ ok: true });
  const [ana] = app.forPerson.listEntities({ scheduleId: schedules[0]!.id, query: 'ana' }).entities;
  app.forPerson.updateEntity(schedules[0]!.id, ana!.id, { notes: 'Writes in French' });

  // They quit, and come three hours late in the next week.
  app.quit();
  vi.setSystemTime(begun + 7 * DAY + 180 * MINUTE);
  app = start();
  await vi.advanceTimersByTimeAsync(7 * DAY + MINUTE);

  // A week later they quit while both bots read their mail, and come back in the evening.
  app.quit();
  vi.setSystemTime(begun + 14 * DAY + 600 * MINUTE);
  app = start();
  await vi.advanceTimersByTimeAsync(13 * DAY);

  expect(letters.toSorted()).toEqual([
    'day 0: Ada, Welcome to ana@site.com',
    'day 0: Ada, Welcome to carla@site.com',
    'day 0: Flora, Welcome to ben@site.com',
    'day 0: Flora, Welcome to carla@site.com',
    'day 14: Ada, Question to ana@site.com',
    'day 14: Flora, Question to ben@site.com',
    'day 7: Ada, Offer to ana@site.com',
    'day 7: Flora, Offer to ben@site.com',
  ]);
});
