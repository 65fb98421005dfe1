import { z } from 'zod';
import {
  InstalledPlugin,
  PluginCatalogEntry,
  PluginIntegrationStatus,
  PluginOrigin,
  PluginViewState,
} from '../../domain/plugin.ts';
import { channel } from '../channel.ts';

const ViewInput = z.object({ pluginId: z.string(), viewId: z.string() });
const Ok = z.object({ ok: z.boolean() });
const OnePlugin = z.object({ plugin: InstalledPlugin });

export const pluginsChannels = {
  'plugins:list': channel(z.void(), z.object({ plugins: z.array(InstalledPlugin) })),
  'plugins:catalog': channel(z.void(), z.object({ entries: z.array(PluginCatalogEntry) })),
  'plugins:import': channel(
    // `confirmed`: what PLUGIN_ID_TAKEN said, once the person has agreed that both are the same plug-in.
    z.object({ origin: PluginOrigin, confirmed: z.string().optional() }),
    OnePlugin,
  ),
  'plugins:installFromCatalog': channel(z.object({ entryId: z.string() }), OnePlugin),
  'plugins:setEnabled': channel(z.object({ pluginId: z.string(), enabled: z.boolean() }), OnePlugin),
  'plugins:remove': channel(z.object({ pluginId: z.string() }), z.object({ pluginId: z.string() })),
  'plugins:setSettings': channel(
    z.object({ pluginId: z.string(), settings: z.record(z.string(), z.string()) }), // merged into those it has
    OnePlugin,
  ),
  'plugins:integrationStatus': channel(z.void(), z.object({ statuses: z.array(PluginIntegrationStatus) })),
  'plugins:integrationRestart': channel(
    z.object({ pluginId: z.string(), integrationId: z.string() }),
    z.object({ status: PluginIntegrationStatus }),
  ),
  'plugins:views': channel(z.void(), z.object({ views: z.array(PluginViewState) })),
  'plugins:view:open': channel(ViewInput, PluginViewState),
  'plugins:view:bounds': channel(
    ViewInput.extend({
      x: z.number(),
      y: z.number(),
      width: z.number(),
      height: z.number(),
      visible: z.boolean(),
    }),
    Ok,
  ),
  'plugins:view:reload': channel(ViewInput, Ok),
  'plugins:view:openInPane': channel(
    ViewInput.extend({ workspaceId: z.string() }),
    z.object({ paneId: z.string(), url: z.string() }),
  ),
};
