import { existsSync } from 'node:fs';
import { relayUrl } from '../../common/endpoints.ts';
import { lazy } from '../../common/lazy.ts';
import { phoneHandlers } from '../../phone/handlers.ts';
import type { LinkOptions } from '../../phone/link.ts';
import type { AppState } from '../../state/index.ts';
import type { Identity } from '../identity.ts';
import type { MainWindow } from '../mainWindow.ts';

interface PhoneOptions extends Pick<LinkOptions, 'chat' | 'secrets' | 'listen' | 'transcribe'> {
  state: AppState;
  identity: Pick<Identity, 'userData' | 'packaged' | 'version'>;
  mainWindow: MainWindow;
  env: NodeJS.ProcessEnv;
}

/** The link to paired phones. Until the first pairing none of its code is read, and nothing is written. */
export const wirePhone = ({ identity, mainWindow, env, ...services }: PhoneOptions) => {
  const { state } = services;
  const vaultFile = `${identity.userData}/remote-link.bin`;
  const link = lazy(async () => {
    const { RemoteLinkService } = await import('../../phone/link.ts');
    return RemoteLinkService.open({
      ...services,
      vaultFile,
      packaged: identity.packaged,
      version: identity.version,
      e2e: env.EVU_E2E === '1',
      baseUrl: () => relayUrl(state.serviceCredentials().baseUrl),
      nativeNotify: async (title, body) => mainWindow.get()?.notify(title, body),
    });
  });
  const linkInUse = () => (existsSync(vaultFile) ? link() : link.ifAsked());

  // The dialog goes with its page, and cannot say so itself.
  for (const event of ['loaded', 'crashed', 'closed'] as const) {
    mainWindow.on(event, () => void link.ifAsked().then((running) => running?.cancelPairing()));
  }

  return {
    handlers: phoneHandlers({ state, getWindow: mainWindow.get, link, linkInUse }),
    start: () => linkInUse().catch((error: Error) => console.error(`[remote] ${error.message}`)),
    stop: async () => (await link.ifAsked())?.stop(),
  };
};
