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
  const state = refs.state!;
  refs.state = null; // from here on, readers see none
  /** Takes a service out of the record and stops it. Its failure must not keep the others from stopping. */
  const stop = async <K extends keyof Refs>(name: K, how: (service: NonNullable<Refs[K]>) => unknown, keep = false) => {
    const service = refs[name];
    if (!keep) refs[name] = null as Refs[K];
    if (service) await how(service);
  };
  const quietly = (...stops: Promise<unknown>[]) => Promise.allSettled(stops);

  void quietly(
    stop('memoryPressureMonitor', (monitor) => monitor.dispose()),
    stop('evidenceWatcher', (watcher) => watcher.stop()),
  );
  const cap = Promise.withResolvers<void>();
  const timer = setTimeout(cap.resolve, capMs);
  void quietly(
    stop('usageService', (usage) => usage.stop()),
    stop('contextEngine', (engine) => engine.close()),
    stop('teachService', (teach) => teach.shutdown()),
  );
  const stopped = quietly(
    state.shutdown(),
    stop('botService', (bots) => bots.shutdown()),
    stop('webSessions', (sessions) => sessions.shutdown()),
    stop('pluginIntegrations', (host) => host.stopAll()),
    stop('pluginBridgeAccess', (access) => access.dispose()),
    stop('mcpBridge', (bridge) => bridge.stop(), true),
    stop('saasBridge', (bridge) => bridge.stop(), true),
    stop('pluginInstallBridge', (bridge) => bridge.stop()),
    stop('remoteLink', (link) => link.stop(), true),
    stop('imageService', (images) => images.shutdown(), true),
    stop('ovixPort', (port) => port.stop(), true),
  );
  void quietly(
    stop('desktopHud', (hud) => hud.dispose()),
    stop('pluginViews', (views) => views.destroyAll()),
    stop('streamProvider', (provider) => provider.close(), true),
    stop('updateCheck', (check) => check.stop()),
  );
  await Promise.race([stopped, cap.promise]);
  clearTimeout(timer);
};
