import type { InstalledPlugin, PluginManifestView, PluginViewState } from '@halvek/shared/domain/plugin';
import type { Pushes } from '@halvek/shared/ipc/pushes';
import type { SiteView } from '../../../runtime/ownSites.ts';
import type { Rect } from '../../../runtime/view.ts';
import type { Window } from '../../../runtime/window.ts';
import { inTurn } from '../../common/inTurn.ts';
import { PluginError } from '../../state/core/errors.ts';
import type { PluginStore } from '../store.ts';
import { pluginSite, type SiteSources } from './site.ts';
import { stateOf, viewPath } from './state.ts';

/** A smaller place is one that the page has not laid out yet. */
const MIN_SIZE = 10;

interface ViewOptions extends SiteSources {
  plugins: Pick<PluginStore, 'get' | 'list' | 'require'>;
  push(state: Pushes['plugins:viewState']): void;
  getWindow(): Pick<Window, 'addSiteView'> | null;
  openExternal(url: string): Promise<void>;
  openInBrowserPane(workspaceId: string, url: string): Promise<{ paneId: string; url: string }>;
}

interface LiveView {
  pluginId: string;
  viewId: string;
  page: SiteView;
  isShown: boolean;
  loadedGeneration: number;
  /** When the version was installed whose files the view shows. */
  installedAt: string;
}

const keyOf = (pluginId: string, viewId: string) => `${pluginId}/${viewId}`;
const viewsOf = (plugin: InstalledPlugin | undefined) => plugin?.manifest.contributes.views ?? [];
/** The window may be reloaded or closed at any moment, and a failed load shows its own page. */
const ignoreGone = () => {};

/** The screens of plug-ins, laid over the places that the page keeps free for them. */
export class PluginViewService {
  readonly #options: ViewOptions;
  readonly #live = new Map<string, LiveView>();
  readonly #pushed = new Map<string, string>();
  /** Also for views that do not exist yet. */
  readonly #places = new Map<string, { rect: Rect; visible: boolean }>();

  constructor(options: ViewOptions) {
    this.#options = options;
  }

  list(): PluginViewState[] {
    return this.#options.plugins.list().flatMap((plugin) => this.#statesOf(plugin));
  }

  /** Makes the view, if it is available and not there yet. */
  open(pluginId: string, viewId: string): Promise<PluginViewState> {
    return this.#inTurn(pluginId, async () => {
      const state = this.#stateOf(...this.#require(pluginId, viewId));
      if (!state.available) return state;
      const live = this.#live.get(keyOf(pluginId, viewId));
      if (!live) await this.#create(pluginId, viewId);
      else if (live.page.view.crashed) this.#load(live);
      return state;
    });
  }

  setBounds(pluginId: string, viewId: string, rect: Rect, visible: boolean): boolean {
    const key = keyOf(pluginId, viewId);
    this.#places.set(key, { rect, visible });
    const live = this.#live.get(key);
    if (live) this.#place(live);
    return live !== undefined;
  }

  reload(pluginId: string, viewId: string): boolean {
    this.#require(pluginId, viewId);
    const live = this.#live.get(keyOf(pluginId, viewId));
    if (live) this.#load(live);
    return live !== undefined;
  }

  /** The pane's address goes without the view token, as agents can drive browser panes. */
  openInPane(pluginId: string, viewId: string, workspaceId: string) {
    const [plugin, view] = this.#require(pluginId, viewId);
    if (!this.#stateOf(plugin, view).canOpenInPane) {
      const message = `view ${pluginId}/${viewId} cannot be opened in a browser pane now`;
      throw new PluginError('PLUGIN_VIEW_UNAVAILABLE', message);
    }
    const { port } = this.#options.endpointOf(pluginId, view.integration!)!;
    return this.#options.openInBrowserPane(workspaceId, `http://127.0.0.1:${port}${viewPath(view)}`);
  }

  /** Hides the views of a sidecar that is away, and loads them anew from its next process. */
  onEndpointChange(pluginId: string): void {
    for (const state of this.#statesOf(this.#options.plugins.get(pluginId))) {
      const live = this.#live.get(keyOf(pluginId, state.viewId));
      if (live && state.available && state.generation !== live.loadedGeneration) this.#load(live);
      if (live) this.#place(live);
      this.#push(state);
    }
  }

  reconcilePlugin(pluginId: string): Promise<void> {
    const plugin = this.#options.plugins.get(pluginId);
    if (plugin) {
      for (const state of this.#statesOf(plugin)) this.#push(state);
    } else {
      for (const key of this.#pushed.keys()) if (key.startsWith(keyOf(pluginId, ''))) this.#pushed.delete(key);
      this.#options.push({ pluginId, removed: true });
    }
    return this.#inTurn(pluginId, async () => {
      for (const [key, live] of this.#live) {
        if (live.pluginId !== pluginId) continue;
        if (plugin?.enabled && viewsOf(plugin).some(({ id }) => id === live.viewId)) {
          if (live.installedAt !== plugin.installedAt) this.#load(live);
          continue;
        }
        this.#live.delete(key);
        await live.page.close().catch(ignoreGone);
      }
      if (!plugin) await this.#wipe(pluginId);
    });
  }

  /** So a view is made once, and the data of a removed plug-in is gone before a new one of its name gets there. */
  #inTurn<T>(pluginId: string, work: () => Promise<T>): Promise<T> {
    return inTurn(`views of ${pluginId}`, work);
  }

  async #create(pluginId: string, viewId: string): Promise<void> {
    const window = this.#options.getWindow();
    if (!window) throw new PluginError('PLUGIN_VIEW_NO_WINDOW', 'no window to host the plugin view');
    const key = keyOf(pluginId, viewId);
    const page = await window.addSiteView(pluginSite(pluginId, this.#options));
    if (page.view.closed) return;
    const live = { pluginId, viewId, page, isShown: false, loadedGeneration: 0, installedAt: '' };
    this.#live.set(key, live);
    page.view.on('closed', () => this.#live.get(key) === live && this.#live.delete(key));
    page.view.on('newWindow', (url, clicked) => {
      // An address can carry data out, so it takes the person's click.
      if (!url.startsWith('https://') || !clicked || !live.isShown) return;
      this.#options.openExternal(url).catch((error) => console.warn('[plugins] a link was not opened:', error));
    });
    this.#load(live);
    this.#place(live);
  }

  async #wipe(pluginId: string): Promise<void> {
    try {
      const page = await this.#options.getWindow()?.addSiteView(pluginSite(pluginId, this.#options));
      await page?.wipe();
      await page?.close();
    } catch (error) {
      console.warn(`[plugins] clearStorageData(${pluginId}) failed:`, error);
    }
  }

  #load(live: LiveView): void {
    const found = this.#find(live);
    if (!found) return;
    live.loadedGeneration = this.#stateOf(...found).generation;
    live.installedAt = found[0].installedAt;
    live.page.load(viewPath(found[1])).catch(ignoreGone);
  }

  #place(live: LiveView): void {
    const place = this.#places.get(keyOf(live.pluginId, live.viewId));
    if (!place) return;
    const { x, y, width, height } = place.rect;
    const found = this.#find(live);
    const isLarge = width > MIN_SIZE && height > MIN_SIZE;
    live.isShown = Boolean(place.visible && found && this.#stateOf(...found).available && isLarge);
    const size = (length: number) => Math.max(0, Math.round(length));
    const bounds = { x: Math.round(x), y: Math.round(y), width: size(width), height: size(height) };
    live.page.view.place(bounds, live.isShown).catch(ignoreGone);
  }

  #push(state: PluginViewState): void {
    const [key, text] = [keyOf(state.pluginId, state.viewId), JSON.stringify(state)];
    if (this.#pushed.get(key) === text) return;
    this.#pushed.set(key, text);
    this.#options.push(state);
  }

  #stateOf(plugin: InstalledPlugin, view: PluginManifestView): PluginViewState {
    return stateOf(plugin, view, view.integration ? this.#options.endpointOf(plugin.pluginId, view.integration) : null);
  }

  #statesOf(plugin: InstalledPlugin | undefined): PluginViewState[] {
    return viewsOf(plugin).map((view) => this.#stateOf(plugin!, view));
  }

  #find({ pluginId, viewId }: { pluginId: string; viewId: string }) {
    const plugin = this.#options.plugins.get(pluginId);
    const view = viewsOf(plugin).find(({ id }) => id === viewId);
    return plugin && view ? ([plugin, view] as const) : null;
  }

  #require(pluginId: string, viewId: string) {
    this.#options.plugins.require(pluginId);
    const found = this.#find({ pluginId, viewId });
    if (!found) throw new PluginError('PLUGIN_VIEW_NOT_FOUND', `plugin ${pluginId} declares no view "${viewId}"`);
    return found;
  }
}
