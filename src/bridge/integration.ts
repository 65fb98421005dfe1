import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Wire } from './wire.ts';

export const integration = ({ call }: Wire) => ({
  oauthRequest: (workspaceId: string, provider: Arg<'integration:oauthRequest'>['provider'], connectionId: string) =>
    call('integration:oauthRequest', { workspaceId, provider, connectionId }),
});
