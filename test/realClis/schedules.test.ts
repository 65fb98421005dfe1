import { expect, test } from 'vitest';
import { startWithRealClis } from './fixture.ts';
import type { Reply } from './modelServer.ts';

const RUN: Reply[] = [
  {
    call: 'journey_playbook_set',
    args: { stages: [{ name: 'Visit' }, { name: 'Invite' }], fields: [{ key: 'role', label: 'Role' }] },
  },
  { call: 'journey_track', args: { key: 'ana@example.com', label: 'Ana', fields: { role: 'Buyer' } } },
  { say: 'Done. <harness_update>{"add":[{"kind":"insight","text":"Mornings work"}]}</harness_update>' },
];

test.each(['sonnet', 'gpt-6-sol', 'flash'])('a scheduled run on %s fills its board and its notes', async (model) => {
  const { call } = await startWithRealClis(({ results }) => RUN[results.length]!);
  const { bot } = await call('bots.create', { name: 'Scout', model });
  const every = { value: 1, unit: 'days' };
  const { schedule } = await call('bots.scheduleCreate', { botId: bot.id, name: 'Leads', briefing: 'Go', every });
  await call('bots.scheduleRunNow', schedule.id);
  await expect.poll(async () => (await call('bots.schedules')).schedules[0].lastStatus).toBe('ok');
  const { entities } = await call('bots.journeyEntities', { scheduleId: schedule.id });
  expect(entities).toMatchObject([{ label: 'Ana', fields: { role: 'Buyer' } }]);
  expect((await call('bots.harness', schedule.id)).facts).toMatchObject([{ text: 'Mornings work' }]);
});
