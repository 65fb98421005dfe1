import { isWaylandCapture } from '../../runtime/displayCapture.ts';
import { type DesktopDriver, DesktopError } from './contract.ts';
import { FakeDesktopDriver } from './drivers/fake.ts';
import { LinuxDesktopDriver } from './drivers/linux/driver.ts';
import { MacDesktopDriver } from './drivers/mac/driver.ts';
import { unsupportedDesktopDriver } from './drivers/unsupported.ts';
import { WindowsDesktopDriver } from './drivers/windows/driver.ts';
import { type ListDisplays, WaylandDesktopDriver } from './portal/driver.ts';
import { openPortal } from './portal/portal.ts';

export const createDesktopDriver = (
  env: NodeJS.ProcessEnv,
  platform: string = process.platform,
  app?: { dataFolder: string; displays: ListDisplays },
): DesktopDriver => {
  const choice = (env.EVU_DESKTOP_DRIVER ?? '').trim().toLowerCase();
  if (choice === 'fake') return FakeDesktopDriver.fromEnv(env);
  if (!['', 'real', 'default'].includes(choice)) {
    throw new DesktopError(
      'DESKTOP_UNAVAILABLE',
      `EVU_DESKTOP_DRIVER="${env.EVU_DESKTOP_DRIVER}" is not a desktop driver. Use "fake" (tests) or unset it.`,
    );
  }
  if (platform === 'darwin') return new MacDesktopDriver(env);
  if (platform === 'win32') return new WindowsDesktopDriver(env);
  if (platform !== 'linux') return unsupportedDesktopDriver(platform);
  if (!app || !isWaylandCapture(env)) return new LinuxDesktopDriver(env);
  return new WaylandDesktopDriver(env, openPortal(app.dataFolder, env), app.displays);
};
