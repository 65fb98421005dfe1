import type { Window } from '../../../runtime/window.ts';
import { detectClis } from '../../cli/detect.ts';
import { cliHandlers } from '../../cli/handlers.ts';
import { DependencyInstaller } from '../../cli/install.ts';
import { discoverModels } from '../../cli/models.ts';
import type { AppState } from '../../state/index.ts';
import type { EvuProbe } from '../../state/models/clis.ts';
import { hydrateShellPath } from '../shellPath.ts';

interface ClisOptions {
  state: AppState;
  /** Settles when our PATH holds what the user's shell adds to it. */
  ownPath: Promise<void>;
  evuProbe: EvuProbe;
  getWindow: () => Window | null;
  /** The person has had programs installed. */
  onInstalled: () => void;
}

/** Finding and installing the agent programs. */
export const wireClis = ({ state, ownPath, evuProbe, getWindow, onInstalled }: ClisOptions) => {
  state.attachCliDetector((keys) => ownPath.then(() => detectClis(keys))); // the maestros look for the CLIs at once
  state.attachEvuProbe(evuProbe);
  state.attachModelDiscovery((clis) => discoverModels(clis));
  return {
    handlers: cliHandlers({
      detect: () => state.models.refreshClis(),
      installer: new DependencyInstaller({ refreshPath: hydrateShellPath }),
      serviceKeys: () => {
        const { openaiApiKey, geminiApiKey } = state.getSettings();
        return { openaiApiKey, geminiApiKey };
      },
      onDetected: (clis) => void state.models.refreshDiscoveredModels(clis, true),
      getWindow,
      onInstalled,
    }),
  };
};
