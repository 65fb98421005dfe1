import { delimiter, join } from 'node:path';
import type { Handlers } from '@halvek/shared/ipc/channels/index';
import { detectClis, PROBES, traceClis } from '../../cli/detect.ts';
import { cliHandlers } from '../../cli/handlers.ts';
import { DependencyInstaller } from '../../cli/install.ts';
import { discoverModels } from '../../cli/models.ts';
import { loginFiles } from '../../cli/logins.ts';
import { watchFiles } from '../../common/watchFiles.ts';
import type { AppState } from '../../state/index.ts';
import { openCliLogin } from '../../state/panes/cliLogin.ts';
import type { EvuProbe } from '../../state/models/clis.ts';
import type { MainWindow } from '../mainWindow.ts';
import { addCommonBinDirs, commonBinDirs, hydrateShellPath } from '../shellPath.ts';

interface ClisOptions {
  state: AppState;
  /** Of the app's data. */
  folder: string;
  /** Settles when our PATH holds what the user's shell adds to it, with the PATH of the user's own terminals. */
  ownPath: Promise<string>;
  evuProbe: EvuProbe;
  mainWindow: MainWindow;
}

/** Finding and installing the agent programs, and signing in to them. */
export const wireClis = ({ state, folder, ownPath, evuProbe, mainWindow }: ClisOptions) => {
  const { models } = state;
  state.attachCliDetector(
    async (keys, everywhere) => {
      const terminalPath = await ownPath; // the maestros look for the CLIs at once
      if (everywhere) await hydrateShellPath();
      else addCommonBinDirs();
      return detectClis(keys, terminalPath);
    },
    async (keys) => {
      await ownPath;
      addCommonBinDirs();
      return traceClis(keys);
    },
  );
  state.attachEvuProbe(evuProbe);
  state.attachModelDiscovery((clis) => discoverModels(clis));

  const lookAgain = () => void models.clisFresh(true, Infinity);
  const programFiles = () => {
    const folders = [...(process.env.PATH ?? '').split(delimiter).filter(Boolean), ...commonBinDirs()];
    return [...new Set(folders)].flatMap((folder) => PROBES.map(({ bin }) => join(folder, bin)));
  };
  let stopWatching: (() => void) | undefined;
  return {
    handlers: {
      ...cliHandlers({
        detect: () => models.refreshClis(true),
        installer: new DependencyInstaller({ refreshPath: hydrateShellPath }),
        serviceKeys: () => {
          const { openaiApiKey, geminiApiKey } = state.getSettings();
          return { openaiApiKey, geminiApiKey };
        },
        onDetected: (clis) => void models.refreshDiscoveredModels(clis, true),
        getWindow: mainWindow.get,
        onInstalled: () => models.clisFresh(true, Infinity),
      }),
      'app:cliLogin': (input) => openCliLogin(state.panes, join(folder, 'sign-in'), input),
    } satisfies Partial<Handlers>,
    start: () => {
      stopWatching = watchFiles(() => [...programFiles(), ...loginFiles(models.clis ?? [])], lookAgain);
      mainWindow.on('returned', lookAgain);
    },
    stop: () => {
      stopWatching?.();
      mainWindow.off('returned', lookAgain);
    },
  };
};
