import type { Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../../runtime/window.ts';
import { detectClis } from '../../cli/detect.ts';
import { DependencyInstaller } from '../../cli/install.ts';
import { discoverModels } from '../../cli/models.ts';
import type { AppState } from '../../state/index.ts';
import type { EvuProbe } from '../../state/models/clis.ts';
import { hydrateShellPath } from '../shellPath.ts';

interface ClisOptions {
  state: AppState;
  evuProbe: EvuProbe;
  getWindow: () => Window | null;
}

/** Finding and installing the agent programs. */
export const wireClis = ({ state, evuProbe, getWindow }: ClisOptions) => {
  state.attachCliDetector(detectClis);
  state.attachEvuProbe(evuProbe);
  state.attachModelDiscovery((clis) => discoverModels(clis));
  const installer = new DependencyInstaller({ refreshPath: hydrateShellPath });
  const serviceKeys = () => {
    const { openaiApiKey, geminiApiKey } = state.getSettings();
    return { openaiApiKey, geminiApiKey };
  };
  const handlers = {
    'app:detectClis': async () => {
      const clis = await detectClis(serviceKeys());
      void state.models.refreshDiscoveredModels(clis, true);
      return clis;
    },
    'setup:detectDependencies': () => installer.detect(serviceKeys()),
    'setup:installDependencies': async ({ ids }) => ({
      // Only the window shows it: no other listener hears of the progress.
      results: await installer.installMany(ids, (progress) => getWindow()?.push('setup:progress', progress)),
    }),
  } satisfies Partial<Handlers>;
  return { handlers };
};
