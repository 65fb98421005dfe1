import { expect, test } from 'vitest';
import { available, NOBODY, unavailable, type UsageReader } from './reading.ts';
import { SubscriptionUsageService } from './service.ts';

const window = { kind: 'session', utilization: 5, resetsAt: null, windowMinutes: 300, label: null } as const;
const good = (now: number, fetchedAt = now) => ({
  ...available('claude', now, 'oauth-api', NOBODY, [window]),
  fetchedAt,
});

const setUp = () => {
  const world = { clock: 1e6, reads: 0, pushes: 0, claude: (async (now) => good(now)) as UsageReader };
  const none =
    (adapter: 'codex' | 'gemini' | 'grok' | 'cursor'): UsageReader =>
    async (now) =>
      unavailable(adapter, now, 'not_installed', 'none');
  const service = new SubscriptionUsageService({
    mock: false,
    now: () => world.clock,
    onChanged: () => world.pushes++,
    readers: {
      claude: (now) => {
        world.reads++;
        return world.claude(now);
      },
      codex: none('codex'),
      gemini: none('gemini'),
      grok: none('grok'),
      cursor: none('cursor'),
    },
  });
  return { world, service };
};

test('one read at a time, shared by all; clicks have a pause between them, clocks do not', async () => {
  const { world, service } = setUp();
  expect(service.getSnapshot().map(({ adapter, reason }) => [adapter, reason])).toEqual(
    ['claude', 'codex', 'gemini', 'grok', 'cursor'].map((adapter) => [adapter, 'Not fetched yet.']),
  );
  const automatic = service.refreshAuto();
  const [list, clicked] = await Promise.all([automatic, service.refresh()]);
  expect([world.reads, clicked === list]).toEqual([1, true]);
  await service.refresh();
  expect(world.reads).toBe(2); // the click during the read did not count
  world.clock += 9999;
  await service.refresh();
  expect([world.reads, world.pushes]).toEqual([2, 2]);
  world.clock += 1;
  await service.refresh();
  expect(world.reads).toBe(3);
  world.clock += 59_999;
  service.refreshIfStale(60_000);
  expect(world.reads).toBe(3);
  world.clock += 1;
  service.refreshIfStale(60_000);
  expect(world.reads).toBe(4);
});

test('the last good numbers stay, with the reason why there are no newer ones', async () => {
  const { world, service } = setUp();
  const next = async (claude: UsageReader) => {
    world.clock += 1000;
    world.claude = claude;
    return (await service.refreshAuto())[0];
  };
  expect(
    await next(async () => {
      throw new Error('broken');
    }),
  ).toMatchObject({ status: 'error', reason: 'broken', source: 'unavailable' });
  await next(async (now) => good(now));
  const readAt = world.clock;
  const stale = { status: 'stale', fetchedAt: readAt, source: 'oauth-api', windows: [window] };
  expect(await next(async (now) => unavailable('claude', now, 'not_logged_in', 'log in'))).toMatchObject({
    ...stale,
    reason: 'log in',
    lastAttemptAt: readAt + 1000,
  });
  expect(await next(async (now) => good(now, readAt - 1))).toMatchObject({
    ...stale,
    reason: `A newer reading is already on file (fetched at ${new Date(readAt).toISOString()}).`,
  });
  expect(await next(async (now) => good(now, readAt))).toMatchObject({ status: 'ok', reason: null });
});

test('sample readings move only their times', async () => {
  let clock = 5e6;
  const service = new SubscriptionUsageService({ mock: true, now: () => clock });
  const first = service.getSnapshot();
  clock += 1000;
  const [claude, codex] = await service.refresh();
  expect(claude).toEqual({ ...first[0], fetchedAt: clock, lastAttemptAt: clock });
  expect(codex).toEqual({ ...first[1], lastAttemptAt: clock });
});
