/** Answers for the phone link. */
import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../../runtime/window.ts';
import { DomainError } from '../../common/domainError.ts';
import type { IpcContext } from './registry.ts';
import { refusing, type RemotePort } from './services.ts';

type Names = Extract<ChannelName, `remote:${string}`>;

export const knowledgeHandlers = ({ getWindow, options }: IpcContext) => {
  const remote =
    options.remote ?? refusing<RemotePort>('REMOTE_UNAVAILABLE', 'Halvek Remote is not enabled in this build.');

  return {
    'remote:status': () => remote.status(),
    'remote:pairing:start': (_input, sender) => {
      // Without the link, that is the answer to everybody.
      if (options.remote && sender !== getWindow()) {
        throw new DomainError('PAIRING_NOT_ALLOWED', 'Only the main window can pair a phone.');
      }
      return remote.startPairing();
    },
    'remote:pairing:cancel': () => remote.cancelPairing(),
    'remote:devices:list': () => remote.listDevices(),
    'remote:devices:revoke': ({ mobileDeviceId }) => remote.revokeDevice(mobileDeviceId),
    'remote:setAllowPaneControl': ({ allow }) => remote.setAllowPaneControl(allow),
  } satisfies Handlers<Names, Window>;
};
