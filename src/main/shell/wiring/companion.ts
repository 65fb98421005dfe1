import { takeUntilRelaunch } from '../../../runtime/relaunch.ts';
import type { Window } from '../../../runtime/window.ts';
import type { BrowserPaneService } from '../../browser/service.ts';
import type { SaasBridge } from '../../companion/server.ts';
import type { BridgeStack, StackOptions, StartOptions } from '../../companion/stack.ts';
import type { StreamServices } from '../../companion/streams/provider.ts';
import { say } from '../../companion/texts.ts';
import type { Listen } from '../broadcast.ts';
import { PushQueue } from '../pushQueue.ts';

const DEFAULT_PORT = 4820;

interface CompanionOptions
  extends Omit<StackOptions, 'origins' | 'usualPort' | 'streams'>, Pick<StreamServices, 'listWindows'> {
  browser: BrowserPaneService;
  getWindow: () => Window | null;
  env: NodeJS.ProcessEnv;
  token: string | undefined;
}

/** The full token leaves the environment: with it, no pane or plug-in would need a scoped one. */
export const takeBridgeToken = (env: NodeJS.ProcessEnv) => takeUntilRelaunch('EVU_BRIDGE_TOKEN', env);

/** As the window hears of changes: to write out all cards of a year takes up to 0.1 s, in which no key is heard. */
const withoutHaste =
  (listen: Listen): Listen =>
  (name, listener) => {
    const queue = new PushQueue((channel, payload) => listener(channel, payload as never));
    return listen(name, (channel, payload) => queue.push(channel, payload));
  };

/** The bridge for a web companion and for plug-ins. None of its code is read until it starts. */
export const wireCompanion = ({ env, token, browser, getWindow, listWindows, ...services }: CompanionOptions) => {
  const givenPort = Number(env.EVU_BRIDGE_PORT) || 0;
  const usualPort = givenPort || DEFAULT_PORT;
  const streams: StreamServices = {
    capturePane: (...frame) => browser.captureJpeg(...frame),
    countScreens: async () => (await getWindow()?.displays())?.length ?? 1,
    listWindows,
  };
  let running: BridgeStack | null = null;
  let starting: Promise<unknown> = Promise.resolve();
  let failure: NodeJS.ErrnoException | undefined;

  const startBridgeStack = (options: StartOptions): Promise<SaasBridge> => {
    const started = import('../../companion/stack.ts').then(async (stack) => {
      running = await stack.startBridgeStack(
        { ...services, listen: withoutHaste(services.listen), streams, origins: env.EVU_BRIDGE_ORIGINS, usualPort },
        options,
      );
      services.state.attachRunningServices(running.services);
      return running.bridge;
    });
    starting = started.catch(() => {}); // its caller is told
    return started;
  };

  const stopRunning = async () => {
    if (!running) return;
    const { bridge, stop } = running;
    running = null;
    services.state.attachRunningServices(null);
    await Promise.all([stop(), bridge.stop()]);
  };

  const problems = () => {
    if (!failure) return [];
    const { code, message } = failure;
    return [code === 'EADDRINUSE' ? say('portTaken', { port: usualPort }) : say('notStarted', { reason: message })];
  };

  return {
    runningServices: () => running?.services ?? null,

    /** For plug-ins, which start a bridge of their own when none runs. */
    access: {
      current: () => running?.bridge ?? null,
      start: () => startBridgeStack({ port: givenPort }),
      stop: stopRunning,
    },

    /** When the person has asked for it. Never rejects: the app runs on without a bridge that cannot start, and says so. */
    start: async () => {
      if (env.EVU_BRIDGE !== '1') return;
      try {
        await startBridgeStack({ port: usualPort, token });
        if (!token) console.warn('[saas-bridge] no companion can connect: set EVU_BRIDGE_TOKEN and start again');
      } catch (error) {
        console.error('[saas-bridge] failed to start:', error);
        failure = error as Error;
      }
    },

    problems,

    stop: async () => {
      await starting;
      await stopRunning();
    },
  };
};
