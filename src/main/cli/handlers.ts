import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { ChannelsOf, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../runtime/window.ts';
import type { ServiceKeys } from './detect.ts';
import type { DependencyInstaller } from './install.ts';

interface CliServices {
  /** All agent CLIs of this machine, our own included. */
  detect: () => Promise<CliInfo[]>;
  installer: DependencyInstaller;
  serviceKeys: () => ServiceKeys;
  onDetected: (clis: CliInfo[]) => void;
  /** The reply waits for it, so that whoever reads it finds the programs. */
  onInstalled: () => Promise<unknown>;
  getWindow: () => Window | null;
}

export const cliHandlers = ({
  detect,
  installer,
  serviceKeys,
  onDetected,
  onInstalled,
  getWindow,
}: CliServices): Handlers<'app:detectClis' | ChannelsOf<'setup'>> => ({
  'app:detectClis': async () => {
    const clis = await detect();
    onDetected(clis);
    return clis;
  },
  'setup:detectDependencies': () => installer.detect(serviceKeys()),
  'setup:installDependencies': async ({ ids }) => {
    // Only the window shows it: no other listener hears of the progress.
    const results = await installer.installMany(ids, (progress) => getWindow()?.push('setup:progress', progress));
    await onInstalled();
    return { results };
  },
});
