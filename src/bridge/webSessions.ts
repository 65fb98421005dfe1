import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Listener, Wire } from './wire.ts';

export const webSessions = ({ call, on }: Wire) => ({
  list: () => call('web:accounts'),
  createAccount: (input: Arg<'web:accountCreate'>) => call('web:accountCreate', input),
  updateAccount: (accountId: string, patch: Arg<'web:accountUpdate'>['patch']) =>
    call('web:accountUpdate', { accountId, patch }),
  deleteAccount: (accountId: string) => call('web:accountDelete', { accountId }),
  openAccount: (input: Arg<'web:accountOpen'>) => call('web:accountOpen', input),
  checkAccount: (accountId: string) => call('web:accountCheck', { accountId }),
  loginRequests: (filter: Arg<'web:loginRequests'> = {}) => call('web:loginRequests', filter),
  confirmLogin: (requestId: string) => call('web:loginConfirm', { requestId }),
  cancelLogin: (requestId: string) => call('web:loginCancel', { requestId }),
  approve: (botId: string, accountId: string, decision: Arg<'web:approve'>['decision']) =>
    call('web:approve', { botId, accountId, decision }),
  setGrant: (botId: string, accountId: string, mode: Arg<'web:grantSet'>['mode']) =>
    call('web:grantSet', { botId, accountId, mode }),
  revokeGrant: (botId: string, accountId: string) => call('web:grantRevoke', { botId, accountId }),
  onEvent: (listener: Listener<'web:event'>) => on('web:event', listener),
});
