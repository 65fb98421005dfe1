import type { Broadcast } from '@halvek/shared/ipc/pushes';
import type { Window } from '../../runtime/window.ts';
import type { FindLiveTurn } from '../bots/contract.ts';
import type { AppState } from '../state/index.ts';
import { type BotDesktopHost, gate } from './bots/host.ts';
import { DesktopControlHud } from './bots/indicator.ts';
import { createNativeCapture, encodeScreenshot } from './capture/capture.ts';
import { createDesktopDriver } from './chooseDriver.ts';
import { LinuxDesktopDriver } from './drivers/linux/driver.ts';
import { detectSession } from './drivers/linux/session.ts';
import { DesktopControlService } from './service.ts';

export interface DesktopControlOptions {
  state: Pick<AppState, 'bots' | 'getSettings' | 'ovix'>;
  liveTurn: FindLiveTurn;
  getWindow: () => Window | null;
  broadcast: Broadcast;
  env: NodeJS.ProcessEnv;
  dataFolder: string;
}

/** Throws for a driver that does not exist, or a bad scene of the fake one. */
export const createDesktopControl = ({
  state,
  liveTurn,
  getWindow,
  broadcast,
  env,
  dataFolder,
}: DesktopControlOptions) => {
  const displays = async () => (await getWindow()?.displays()) ?? [];
  const driver = createDesktopDriver(env, process.platform, { dataFolder, displays });
  const quit = new AbortController();
  const hasScreen = driver instanceof LinuxDesktopDriver && detectSession(env) !== 'unknown';
  const service = new DesktopControlService(
    driver,
    hasScreen ? createNativeCapture(getWindow, env, quit.signal) : undefined,
  );
  const hud = new DesktopControlHud({ getWindow, service, draw: (strip) => broadcast('bots:desktopStrip', strip) });
  const host: BotDesktopHost = {
    state,
    service,
    hud,
    liveTurn,
    encodeScreenshot: (path) => encodeScreenshot(getWindow(), path),
  };
  return {
    service,
    admit: (botId: string, signal?: AbortSignal) => gate(host, botId, signal),
    stop: () => {
      quit.abort();
      service.close();
      hud.hide();
    },
  };
};
