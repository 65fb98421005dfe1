import { type DesktopDriver, DesktopError } from './contract.ts';
import { FakeDesktopDriver } from './drivers/fake.ts';
import { LinuxDesktopDriver } from './drivers/linux/driver.ts';
import { unsupportedDesktopDriver } from './drivers/unsupported.ts';

export const createDesktopDriver = (env: NodeJS.ProcessEnv, platform: string = process.platform): DesktopDriver => {
  const choice = (env.EVU_DESKTOP_DRIVER ?? '').trim().toLowerCase();
  if (choice === 'fake') return FakeDesktopDriver.fromEnv(env);
  if (!['', 'real', 'default'].includes(choice)) {
    throw new DesktopError(
      'DESKTOP_UNAVAILABLE',
      `EVU_DESKTOP_DRIVER="${env.EVU_DESKTOP_DRIVER}" is not a desktop driver. Use "fake" (tests) or unset it.`,
    );
  }
  return platform === 'linux' ? new LinuxDesktopDriver(env) : unsupportedDesktopDriver(platform);
};
