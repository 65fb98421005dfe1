import type { Refs } from './refs.ts';

/** A service that hangs holds the end of the app back no longer than this. */
export const SHUTDOWN_CAP_MS = 4000;

/**
 * Stops everything that owns child processes, sockets, timers or open files. It happens once: whoever asks again, by the
 * window, the updater or a signal, waits for the same end. It never rejects.
 */
export const createShutdown = (refs: Refs, capMs = SHUTDOWN_CAP_MS): (() => Promise<void>) => {
  let running: Promise<void> | undefined;
  return () => {
    if (!running && refs.state) running = stopAll(refs, capMs);
    return running ?? Promise.resolve(); // there was nothing yet to stop
  };
};

const stopAll = async (refs: Refs, capMs: number): Promise<void> => {
  /** From now on, readers see none. The others stay where they are, for those that still push to them. */
  const take = <K extends keyof Refs>(name: K): Refs[K] => {
    const service = refs[name];
    refs[name] = null as Refs[K];
    return service;
  };
  /** One that fails must not keep the others from stopping. */
  const stop = (...stops: (() => unknown)[]) => Promise.allSettled(stops.map(async (each) => each()));

  const state = take('state');
  void stop(
    () => take('memoryPressureMonitor')?.dispose(),
    () => take('evidenceWatcher')?.stop(),
    () => take('usageService')?.stop(),
    () => take('contextEngine')?.close(),
    () => take('teachService')?.shutdown(),
  );
  const stopped = stop(
    () => state?.shutdown(),
    () => take('botService')?.shutdown(),
    () => take('webSessions')?.shutdown(),
    () => take('pluginIntegrations')?.stopAll(),
    () => take('pluginBridgeAccess')?.dispose(),
    () => refs.mcpBridge?.stop(),
    () => refs.saasBridge?.stop(),
    () => take('pluginInstallBridge')?.stop(),
    () => refs.remoteLink?.stop(),
    () => refs.imageService?.shutdown(),
    () => refs.ovixPort?.stop(),
  );
  void stop(
    () => take('desktopHud')?.dispose(),
    () => take('pluginViews')?.destroyAll(),
    () => refs.streamProvider?.close(),
    () => take('updateCheck')?.stop(),
  );
  const late = Promise.withResolvers<void>();
  const timer = setTimeout(late.resolve, capMs);
  await Promise.race([stopped, late.promise]);
  clearTimeout(timer);
};
