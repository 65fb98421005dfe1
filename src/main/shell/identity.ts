/** Who the app is on this machine. Nothing may read its data folder before this is known. */
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { product } from '@halvek/shared/product';

/** The name of the data folder. */
export const APP_DATA_IDENTITY = 'H.A.L.V.E.K.';
export const APP_DISPLAY_NAME = product.name;

export interface Identity {
  name: string;
  version: string;
  /** Absolute; everything that the app keeps lies in it. */
  userData: string;
  /** False when it runs from a developer's checkout. */
  packaged: boolean;
  /** Where the app's own files lie. */
  root: string;
  /** What is installed with the app: built-in skills, icons. */
  resources: string;
  /** The system's language, as "pt-BR". */
  locale: string;
}

/** Where programs keep their data on this system. */
export const applicationData = (platform: NodeJS.Platform, env: NodeJS.ProcessEnv, home: string): string => {
  if (platform === 'darwin') return path.posix.join(home, 'Library/Application Support');
  if (platform === 'win32') return env.APPDATA || path.win32.join(home, 'AppData/Roaming');
  return env.XDG_CONFIG_HOME || path.posix.join(home, '.config');
};

/** `userData` is the folder that the app was started with, if any. */
export const pinAppIdentity = (userData: string | undefined, env: NodeJS.ProcessEnv = process.env): Identity => {
  const root = path.join(fileURLToPath(import.meta.url), '../../../..');
  return {
    name: APP_DATA_IDENTITY,
    version: JSON.parse(readFileSync(path.join(root, 'package.json'), 'utf8')).version,
    userData: path.resolve(userData ?? path.join(applicationData(process.platform, env, homedir()), APP_DATA_IDENTITY)),
    packaged: !existsSync(path.join(root, 'src/ui')), // a package holds only the built UI
    root,
    resources: path.join(root, 'resources'),
    // Only when somebody asks, for the browser's start would have to wait. A formatter takes ten times as long to tell it.
    get locale() {
      return navigator.language.replace(/-u-.*/, '');
    },
  };
};

/** Only exactly "1" switches. */
export const graphicsOverrides = (env: NodeJS.ProcessEnv) => ({
  forceX11: env.EVU_FORCE_X11 === '1',
  softwareRender: env.EVU_SOFTWARE_RENDER === '1',
});
