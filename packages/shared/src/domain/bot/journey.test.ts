import { expect, test } from 'vitest';
import {
  BotJourney,
  BotJourneyEntityPatch,
  BotJourneyFieldKey,
  BotJourneyPlaybook,
  BotJourneyPlaybookInput,
  type BotJourneyRun,
  BotJourneyStageId,
  restoreBotJourney,
} from './journey.ts';

const playbook = BotJourneyPlaybook.parse({
  stages: [
    { id: 'hello', name: 'Hello' },
    { id: 'offer', name: 'Offer' },
  ],
  origin: 'user',
  updatedAt: 1,
});
const run: BotJourneyRun = {
  runNumber: 1,
  at: 1,
  trigger: 'schedule',
  status: 'ok',
  injectedDue: 0,
  tracked: 0,
  actions: 0,
  observations: 0,
  advanced: 0,
  statusChanges: 0,
  refused: 0,
};
const journey: BotJourney = {
  scheduleId: 's1',
  botId: 'b1',
  enabled: false,
  disabledByUser: true,
  playbook,
  runs: [run],
  lastInjected: null,
  suppressed: ['aa'],
  lostKeys: ['bb'],
  wonKeys: ['cc'],
  updatedAt: 1,
};

test.each([
  ['a run', { runs: [run, { ...run, runNumber: 0 }] }, {}],
  ['a key', { suppressed: ['aa', 7] }, {}],
  ['the time', { updatedAt: 'today' }, { updatedAt: 0 }],
  // Without a playbook it isn't on, but that wasn't the user's choice.
  [
    'the playbook',
    { enabled: true, disabledByUser: undefined, playbook: {} },
    { disabledByUser: false, playbook: null },
  ],
])('a damaged journey keeps the rest, above all who must not be contacted: %s', (_, damage, difference) => {
  const restored = restoreBotJourney({ ...journey, ...damage });
  expect(restored).toEqual({ ...journey, ...difference });
  expect(BotJourney.safeParse(restored).success).toBe(true);
});

test('a journey of an earlier version is off and has lost nobody', () => {
  const { enabled: _, disabledByUser: __, lostKeys: ___, wonKeys: ____, ...stored } = journey;
  expect(restoreBotJourney(stored)).toEqual({ ...stored, enabled: false, lostKeys: [], wonKeys: [] });
});

test.each([
  [BotJourneyStageId, ['a', 'first-call', 'a--b', 'a'.repeat(40)], ['', '-a', 'a-', 'A', 'a_b', 'a'.repeat(41)]],
  [BotJourneyFieldKey, ['city', 'constructor_a'], ['', '__proto__', 'constructor', 'a-b', 'A', 'a'.repeat(33)]],
])('stage ids and field keys', (schema, valid, invalid) => {
  expect([...valid, ...invalid].filter((value) => schema.safeParse(value).success)).toEqual(valid);
});

test("the user's playbook invents nothing and declares each field once", () => {
  const input = { stages: [{ name: 'Hello' }, { id: 'offer', name: 'Offer' }] };
  expect(BotJourneyPlaybookInput.parse(input)).toEqual(input);
  const fields = ['A', 'B'].map((label) => ({ key: 'city', label }));
  expect(BotJourneyPlaybookInput.safeParse({ ...input, fields }).error?.message).toContain('field keys must be unique');
});

test('a patch of an entity changes only what it names', () => {
  expect(BotJourneyEntityPatch.parse({})).toEqual({});
  const fields = Object.fromEntries(Array.from({ length: 13 }, (_, i) => [`k${i}`, null]));
  expect(BotJourneyEntityPatch.safeParse({ fields }).error?.message).toContain('too many fields');
});
