import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { BOT_JOURNEY_TIMELINE_MAX } from '@halvek/shared/domain/bot/journey';
import type { LiveTurn } from '../../src/main/bots/contract.ts';
import { createLearning } from '../../src/main/bots/schedules/learning.ts';
import { BotScheduler } from '../../src/main/bots/schedules/scheduler.ts';
import { AppState } from '../../src/main/state/index.ts';
import { createSqliteRepository } from '../../src/main/state/repository/index.ts';
import { FakePanes } from '../../src/main/state/testing.ts';
import { compareCalls, type Comparison } from './compare.ts';

/** A board of so many cards, each with a full timeline. */
const board = async (folder: string, cards: number) => {
  const repo = createSqliteRepository({ folder, secrets: null });
  const state = new AppState({ snapshot: await repo.load(), repo, panes: new FakePanes(), broadcast: () => {} });
  const botId = state.bots.createBot({ name: 'Scout' }).id;
  const conversationId = state.bots.createBotConversation(botId).id;
  const schedule = new BotScheduler({ records: state.bots } as never).create({
    botId,
    name: 'Leads',
    briefing: 'Find leads',
    every: { value: 1, unit: 'days' },
    enabled: false,
  });
  const scheduleId = state.bots.upsertBotSchedule({ ...schedule, conversationId }).id;
  const { forBot, forPerson, turnHooks } = createLearning(state);
  const turn = { botId, conversationId, runId: '', delegationId: null } as LiveTurn;
  let writes = 0;
  /** A run may only write so much. */
  const inRun = () => {
    if (writes++ % 100 > 0) return turn;
    turnHooks[1]!.endTurn(turn.runId, { status: 'ok', text: '' });
    turn.runId = `run-${writes}`;
    turnHooks[1]!.beginTurn({ runId: turn.runId, conversationId, trigger: 'schedule' });
    return turn;
  };
  const record = (card: number) => {
    const result = forBot.botRecord(inRun(), { key: `lead ${card}`, type: 'observation', text: 'Read the profile' });
    if (!('ok' in result && result.ok)) throw new Error(JSON.stringify(result));
  };
  forBot.botSetPlaybook(inRun(), { stages: [{ name: 'Visit' }, { name: 'Invite' }], maxNewPerRun: 100 });
  for (let card = 0; card < cards; card++) {
    forBot.botTrack(inRun(), { key: `lead ${card}`, label: `Lead ${card}` });
    for (let event = 0; event < BOT_JOURNEY_TIMELINE_MAX; event++) record(card);
  }
  const rows = repo.db.prepare('SELECT data FROM bot_journey_entities WHERE schedule_id = ?');
  return {
    record: () => record(writes % cards),
    list: () => forPerson.listEntities({ scheduleId, limit: cards }),
    read: () => rows.all(scheduleId).map(({ data }) => JSON.parse(data as string)),
  };
};

export const journey = async (): Promise<Record<string, Comparison>> => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-bench-'));
  const [full, small] = [await board(`${folder}/full`, 500), await board(`${folder}/small`, 50)];
  const record = await compareCalls(full.record, small.record);
  const list = await compareCalls(full.list, full.read, 60);
  rmSync(folder, { recursive: true });
  return { record, list };
};
