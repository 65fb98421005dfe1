import { expect, test } from 'vitest';
import { createShutdown, type Stops } from './shutdown.ts';

test('everyone who wants the app to end waits for the same end, and each service is stopped once', async () => {
  const saved = Promise.withResolvers<void>();
  const stopped: string[] = [];
  const shutdown = createShutdown({
    state: () => saved.promise,
    usage() {
      throw new Error('it has its reasons');
    },
    decisions: () => stopped.push('port'),
  });
  let ended = false;
  const first = shutdown().then(() => (ended = true));
  const second = shutdown();
  await new Promise(setImmediate);
  expect(ended).toBe(false);
  saved.resolve();
  await Promise.all([first, second, shutdown()]);
  expect(stopped).toEqual(['port']);
});

test('a service that hangs holds the end back no longer than the limit', async () => {
  await expect(createShutdown({ state: () => new Promise(() => {}) }, 20)()).resolves.toBeUndefined();
});

test('without a state there is nothing to stop yet', async () => {
  const stops: Stops = {};
  const shutdown = createShutdown(stops);
  await shutdown();
  let stopped = false;
  stops.state = () => (stopped = true);
  await shutdown();
  expect(stopped).toBe(true);
});
