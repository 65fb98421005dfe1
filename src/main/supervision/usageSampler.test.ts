import type { ProviderSubscriptionUsage, SubscriptionWindowKind } from '@halvek/shared/domain/subscriptionUsage';
import { expect, test } from 'vitest';
import { aMission } from '../state/testRecords.ts';
import { MissionUsageSampler } from './usageSampler.ts';

const reading = (
  utilization: number,
  kind: SubscriptionWindowKind = 'session',
  source: ProviderSubscriptionUsage['source'] = 'oauth-api',
) => ({ adapter: 'claude', source, windows: [{ kind, utilization }] }) as ProviderSubscriptionUsage;

/** A running mission; `at(seconds, reading)` samples it then and gives back what it has used. */
const sampled = () => {
  const mission = aMission({ status: 'running' });
  let now = 0;
  let readings: ProviderSubscriptionUsage[] = [];
  let samples = 0;
  const sampler = new MissionUsageSampler({
    snapshot: () => ({ missions: [mission] }),
    readSubscriptionUsage: async () => readings,
    onSample: (_id, usage) => {
      mission.missionUsage = usage;
      samples++;
    },
    now: () => now,
  });
  const at = async (seconds: number, ...next: ProviderSubscriptionUsage[]) => {
    now = seconds * 1000;
    readings = next;
    await sampler.tick();
    return mission.missionUsage.map(({ consumedPct, resets }) => [consumedPct, resets]);
  };
  return { mission, sampler, at, samples: () => samples };
};

test('what others have used before counts for nothing, and a fall means that the window began anew', async () => {
  const { at } = sampled();
  expect(await at(0, reading(40))).toEqual([[0, 0]]);
  expect(await at(10, reading(55))).toEqual([[15, 0]]);
  expect(await at(20, reading(10))).toEqual([[25, 1]]);
  expect(await at(30, reading(12), reading(7, 'weekly'))).toEqual([
    [27, 1],
    [0, 0],
  ]);
});

test('windows that say nothing leave the mission alone', async () => {
  const { at, samples } = sampled();
  expect(await at(0, reading(40, 'weekly_model'), reading(40, 'session', 'unavailable'))).toEqual([]);
  expect(samples()).toBe(0);
});

test('it is sampled every 5 s at most, not while paused, and once more at its end', async () => {
  const { mission, sampler, at } = sampled();
  await at(0, reading(10));
  expect(await at(4, reading(20))).toEqual([[0, 0]]);
  mission.status = 'paused';
  expect(await at(60, reading(30))).toEqual([[0, 0]]);
  mission.status = 'running';
  expect(await at(70, reading(30))).toEqual([[20, 0]]);
  mission.status = 'done';
  await Promise.all([at(71, reading(40)), sampler.sampleMission(mission)]);
  expect(await at(90, reading(90))).toEqual([[30, 0]]);
});

test('a mission that ended before the app started keeps its figures', async () => {
  const { mission, at } = sampled();
  mission.status = 'done';
  expect(await at(0, reading(40))).toEqual([]);
});
