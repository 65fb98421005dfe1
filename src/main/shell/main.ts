/** Says who the app is, starts the browser, and has the services made meanwhile. */
import path from 'node:path';
import { parseArgs } from 'node:util';
import { keepBuild } from '../../runtime/buildInUse.ts';
import { Desktop } from './desktop.ts';
import { lockFolder } from './folderLock.ts';
import { APP_DISPLAY_NAME, graphicsOverrides, pinAppIdentity } from './identity.ts';
import { MainWindow } from './mainWindow.ts';
import { removeNpmTraces } from './npmTraces.ts';
import { hydrateShellPath } from './shellPath.ts';
import { createShutdown, type Stops } from './shutdown.ts';
import { CONTENT_SECURITY_POLICY, createWindow, maybeCapture } from './window.ts';
import { PushQueue } from './pushQueue.ts';

for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {}); // whoever read them has gone

const { values: options } = parseArgs({
  options: {
    'user-data-dir': { type: 'string' },
    headless: { type: 'boolean', default: false }, // works the same, but shows nothing
  },
});
const { env } = process;
removeNpmTraces(env);
const identity = pinAppIdentity(options['user-data-dir'], env);
keepBuild(identity.root);
const locked = await lockFolder(identity.userData).catch((error: Error) => {
  console.error(`${APP_DISPLAY_NAME} cannot keep its data in ${identity.userData}: ${error.message}.`);
  process.exit(1);
});
if (!locked) {
  console.error(`${APP_DISPLAY_NAME} is running already, with its data in ${identity.userData}.`);
  process.exit(1);
}

// One service's mistake must not end the work of all agents.
process.on('unhandledRejection', (reason) => console.error('[boot] unhandled rejection:', reason));
process.on('uncaughtException', (error) => console.error('[boot] uncaught exception:', error));

const desktop = new Desktop({
  folder: path.join(identity.userData, 'browser'),
  ui: path.join(identity.root, 'dist/ui'),
  name: APP_DISPLAY_NAME,
  headless: options.headless,
  ...graphicsOverrides(env),
  contentSecurityPolicy: CONTENT_SECURITY_POLICY,
});
const mainWindow = new MainWindow();
const stops: Stops = {};
const shutdownForQuit = createShutdown(stops);
let exitCode = 0;
let isQuitting = false;
const quit = async (code = 0) => {
  if (!isQuitting) exitCode = code;
  isQuitting = true;
  await Promise.all([shutdownForQuit(), desktop.close()]);
  process.exit(exitCode);
};
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  const first = process.listeners(signal); // those of the first moments
  process.on(signal, () => void quit());
  // Not before: without any listener, a signal that has just come would be lost, and the app would go on.
  for (const listener of first) process.off(signal, listener);
}

// Reading all services takes as long as the browser's start, and holds up this process: so first let that begin.
await desktop.launched;
const ownPath = hydrateShellPath(); // the login shell takes its time too
const services = import('./boot.ts')
  .then(({ boot }) => boot({ identity, desktop, mainWindow, stops, ownPath, env, shutdown: shutdownForQuit }))
  .catch(withoutServices);

try {
  const window = await createWindow({ desktop, mainWindow, services, quit });
  const { ready, afterWindow } = await services;
  await ready;
  if (!isQuitting) {
    await afterWindow().catch((error) => console.error('[boot] a late start failed:', error));
    if (await maybeCapture(window, env)) process.exit(0);
  }
} catch (error) {
  if (!isQuitting) {
    // The error for a missing browser says what to do. It goes to the log, as there is no window to show it.
    const failure = await desktop.failure();
    console.error(failure?.message ?? error);
    if (failure?.cause) console.error(failure.cause);
    await quit(1);
  }
}

/** The window alone, which tells what went wrong. */
function withoutServices(error: Error) {
  if (!isQuitting) console.error('[boot] initialization failed before the window was created:', error); // else it has lost its ground
  return {
    broadcast: () => {},
    pushes: new PushQueue(() => {}),
    answer: async () => ({ ok: false as const, code: 'BOOT_FAILED', message: error.message }),
    ready: Promise.resolve(),
    afterWindow: async () => {},
  };
}
