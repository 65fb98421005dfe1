import { expect, test } from 'vitest';
import type { AppState } from '../state/index.ts';
import { createRefs } from './refs.ts';
import { createShutdown } from './shutdown.ts';

const stateThat = (shutdown: () => Promise<void>) => ({ shutdown }) as unknown as AppState;

test('everyone who wants the app to end waits for the same end, and each service is stopped once', async () => {
  const saved = Promise.withResolvers<void>();
  const stopped: string[] = [];
  const refs = createRefs();
  refs.state = stateThat(() => saved.promise);
  refs.desktopHud = {
    dispose() {
      throw new Error('it has its reasons');
    },
  };
  refs.ovixPort = { stop: () => stopped.push('port') };
  const shutdown = createShutdown(refs);
  let ended = false;
  const first = shutdown().then(() => (ended = true));
  const second = shutdown();
  expect(refs).toMatchObject({ state: null, desktopHud: null, ovixPort: expect.anything() });
  await Promise.resolve();
  expect(ended).toBe(false);
  saved.resolve();
  await Promise.all([first, second, shutdown()]);
  expect(stopped).toEqual(['port']);
});

test('a service that hangs holds the end back no longer than the limit', async () => {
  const refs = createRefs();
  refs.state = stateThat(() => new Promise(() => {}));
  await expect(createShutdown(refs, 20)()).resolves.toBeUndefined();
});

test('without a state there is nothing to stop yet', async () => {
  const refs = createRefs();
  const shutdown = createShutdown(refs);
  await shutdown();
  refs.state = stateThat(async () => {});
  await shutdown();
  expect(refs.state).toBeNull();
});
