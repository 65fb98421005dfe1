import type { PluginIntegrationStatus } from '@halvek/shared/domain/plugin';
import { PluginError } from '../../state/core/errors.ts';
import type { PluginEvents } from '../../state/pluginHost/events.ts';
import type { PluginStore } from '../store.ts';
import { type IntegrationEndpoint, Sidecar, type SidecarSurroundings } from './sidecar.ts';

interface HostOptions extends SidecarSurroundings, Pick<PluginEvents, 'onPluginEvent'> {
  plugins: Pick<PluginStore, 'get' | 'list' | 'require'>;
}

/** Runs the programs that plug-ins declare, and tells them what happens on the boards. */
export class PluginIntegrationHost {
  readonly #options: HostOptions;
  readonly #sidecars = new Map<string, Sidecar>();
  readonly #stopHearing: () => void;
  #isClosed = false;

  constructor(options: HostOptions) {
    this.#options = options;
    this.#stopHearing = options.onPluginEvent((event) => this.#sidecars.forEach((sidecar) => sidecar.send(event)));
  }

  async start(): Promise<void> {
    await Promise.all(this.#options.plugins.list().map(({ pluginId }) => this.reconcilePlugin(pluginId)));
  }

  statuses(): PluginIntegrationStatus[] {
    return [...this.#sidecars.values()]
      .map(({ status }) => status)
      .sort((a, b) => a.pluginId.localeCompare(b.pluginId) || a.integrationId.localeCompare(b.integrationId));
  }

  endpointOf(pluginId: string, integrationId: string): IntegrationEndpoint | null {
    return this.#sidecars.get(`${pluginId}/${integrationId}`)?.endpoint ?? null;
  }

  /** Starts each of its programs anew, which is how changed settings reach them. */
  async reconcilePlugin(pluginId: string): Promise<void> {
    if (this.#isClosed) return;
    const declared = this.#options.plugins.get(pluginId)?.manifest.contributes.integrations ?? [];
    for (const { id } of declared) this.#sidecarOf(pluginId, id);
    const own = [...this.#sidecars].filter(([, sidecar]) => sidecar.pluginId === pluginId);
    await Promise.all(
      own.map(async ([key, sidecar]) => {
        await sidecar.reconcile();
        if (!sidecar.declared && this.#sidecars.get(key) === sidecar) this.#sidecars.delete(key);
      }),
    );
  }

  async restart(pluginId: string, integrationId: string): Promise<PluginIntegrationStatus> {
    if (
      !this.#options.plugins.require(pluginId).manifest.contributes.integrations?.some(({ id }) => id === integrationId)
    ) {
      const message = `plugin ${pluginId} declares no integration "${integrationId}"`;
      throw new PluginError('PLUGIN_INTEGRATION_NOT_FOUND', message);
    }
    const sidecar = this.#sidecarOf(pluginId, integrationId);
    if (!this.#isClosed) await sidecar.restart();
    return sidecar.status;
  }

  /** For good. */
  async stopAll(): Promise<void> {
    this.#isClosed = true;
    this.#stopHearing();
    await Promise.all([...this.#sidecars.values()].map((sidecar) => sidecar.close()));
  }

  #sidecarOf(pluginId: string, integrationId: string): Sidecar {
    const key = `${pluginId}/${integrationId}`;
    const sidecar = this.#sidecars.get(key) ?? new Sidecar(pluginId, integrationId, this.#options);
    this.#sidecars.set(key, sidecar);
    return sidecar;
  }
}
