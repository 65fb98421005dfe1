import type { HalvekContext } from '@halvek/shared/ipc/halvek';

export const aContext = (changes: Partial<HalvekContext> = {}): HalvekContext => ({
  locale: 'en',
  screen: 'cockpit',
  cockpitTab: 'terminals',
  activeWorkspaceId: 'shop',
  activeMissionId: 'billing',
  workspaces: [
    { id: 'shop', name: 'shop', path: '/shop' },
    { id: 'ledger', name: 'Ledger-API', path: '/ledger' },
  ],
  missions: [
    { id: 'billing', name: 'refactor billing', status: 'running', workspaceId: 'shop' },
    { id: 'checkout', name: 'Checkout Página', status: 'paused', workspaceId: 'shop' },
  ],
  squads: [{ id: 'alpha', name: 'Alpha' }],
  settings: {},
  ...changes,
});
