import type { BrowserRect } from '@halvek/shared/domain/browserAnnotation';
import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Listener, Wire } from './wire.ts';

export const plugins = ({ call, on }: Wire) => ({
  list: () => call('plugins:list'),
  catalog: () => call('plugins:catalog'),
  import: (origin: Arg<'plugins:import'>['origin'], confirmed?: string) =>
    call('plugins:import', { origin, confirmed }),
  installFromCatalog: (entryId: string) => call('plugins:installFromCatalog', { entryId }),
  setEnabled: (pluginId: string, enabled: boolean) => call('plugins:setEnabled', { pluginId, enabled }),
  remove: (pluginId: string) => call('plugins:remove', { pluginId }),
  setSettings: (input: Arg<'plugins:setSettings'>) => call('plugins:setSettings', input),
  integrationStatus: () => call('plugins:integrationStatus'),
  integrationRestart: (input: Arg<'plugins:integrationRestart'>) => call('plugins:integrationRestart', input),
  views: () => call('plugins:views'),
  openView: (pluginId: string, viewId: string) => call('plugins:view:open', { pluginId, viewId }),
  setViewBounds: (pluginId: string, viewId: string, { x, y, width, height }: BrowserRect, visible: boolean) =>
    call('plugins:view:bounds', { pluginId, viewId, x, y, width, height, visible }),
  reloadView: (pluginId: string, viewId: string) => call('plugins:view:reload', { pluginId, viewId }),
  openViewInPane: (input: Arg<'plugins:view:openInPane'>) => call('plugins:view:openInPane', input),
  onIntegrationStatus: (listener: Listener<'plugins:integrationStatus'>) => on('plugins:integrationStatus', listener),
  onViewState: (listener: Listener<'plugins:viewState'>) => on('plugins:viewState', listener),
});
