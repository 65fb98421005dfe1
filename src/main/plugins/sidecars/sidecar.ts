import { randomBytes } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import {
  type InstalledPlugin,
  pluginEventMatches,
  type PluginIntegrationLogLevel,
  type PluginIntegrationState,
  type PluginIntegrationStatus,
  type PluginManifestIntegration,
} from '@halvek/shared/domain/plugin';
import { inTurn } from '../../common/inTurn.ts';
import type { PluginBoardSnapshot } from '../../state/pluginHost/events.ts';
import type { After } from '../after.ts';
import type { PluginBridgeAccess } from '../bridgeAccess.ts';
import type { PluginStore } from '../store.ts';
import { say } from '../texts.ts';
import { SidecarProcess } from './process.ts';
import { cutLine, decode, MAX_VIEW_PORT, MIN_VIEW_PORT, PROTOCOL_VERSION, type SidecarMessage } from './protocol.ts';
import { afterCrash, effectiveSettings, missingRequired } from './rules.ts';

const MAX_LOG_ENTRIES = 50;
const READY_GRACE_MS = 10_000;
const LOG_PUSH_DEBOUNCE_MS = 200;

export interface SidecarSurroundings {
  plugins: Pick<PluginStore, 'get'>;
  boardSnapshots(missionId?: string): PluginBoardSnapshot[];
  cardNote(cardId: string, note: string, actor: string): unknown;
  dataRoot: string;
  evuVersion: string;
  locale: string;
  bridge: Pick<PluginBridgeAccess, 'acquire' | 'release'>;
  after: After;
  push(status: PluginIntegrationStatus): void;
  /** After every change of the state; a new port or token always comes with one. */
  onEndpointChange(pluginId: string, integrationId: string): void;
}

/** Where the views of an integration are served. */
export interface IntegrationEndpoint {
  state: PluginIntegrationState;
  port: number | null;
  viewToken: string | null;
  /** How often its program was started. */
  generation: number;
}

interface Run {
  process: SidecarProcess;
  events: string[] | undefined;
  startedAt: number;
  viewToken: string;
  port: number | null;
  isStopping: boolean;
  cancelReadyWait: () => void;
}

/** One integration of a plug-in, through all starts of its program. */
export class Sidecar {
  readonly pluginId: string;
  readonly integrationId: string;
  readonly #around: SidecarSurroundings;
  readonly #key: string;
  readonly #dataFolder: string;
  readonly #log: PluginIntegrationStatus['log'] = [];
  #state: PluginIntegrationState = 'stopped';
  #run: Run | null = null;
  #generation = 0;
  #restarts = 0;
  #exits: number[] = [];
  #lastError: string | null = null;
  #missingSettings: string[] = [];
  #isClosed = false;
  #cancelRestart: (() => void) | null = null;
  #cancelLogPush: (() => void) | null = null;

  constructor(pluginId: string, integrationId: string, around: SidecarSurroundings) {
    this.pluginId = pluginId;
    this.integrationId = integrationId;
    this.#around = around;
    this.#key = `${pluginId}/${integrationId}`;
    this.#dataFolder = path.join(around.dataRoot, pluginId, integrationId);
  }

  /** As the plug-in's record has it now; undefined when it is gone. */
  get declared(): PluginManifestIntegration | undefined {
    const { integrations } = this.#around.plugins.get(this.pluginId)?.manifest.contributes ?? {};
    return integrations?.find(({ id }) => id === this.integrationId);
  }

  get status(): PluginIntegrationStatus {
    return {
      pluginId: this.pluginId,
      integrationId: this.integrationId,
      name: this.declared?.name ?? this.integrationId,
      state: this.#state,
      pid: this.#run?.process.pid ?? null,
      restarts: this.#restarts,
      lastError: this.#lastError,
      missingSettings: this.#state === 'missing_settings' ? this.#missingSettings : [],
      startedAt: this.#run?.startedAt ?? null,
      log: [...this.#log],
    };
  }

  get endpoint(): IntegrationEndpoint {
    const { port = null, viewToken = null } = this.#run ?? {};
    return { state: this.#state, port, viewToken, generation: this.#generation };
  }

  /** Ends its program, and starts it as the plug-in's record now says, if at all. */
  reconcile(): Promise<void> {
    return this.#inTurn(async () => {
      await this.#stop(this.declared ? 'reconfigured' : 'plugin removed');
      await this.#start();
    });
  }

  /** At the person's wish, with its crashes forgiven. */
  restart(): Promise<void> {
    return this.#inTurn(async () => {
      await this.#stop('restart requested');
      [this.#exits, this.#lastError] = [[], null];
      await this.#start();
    });
  }

  close(): Promise<void> {
    this.#isClosed = true;
    this.#cancelLogPush?.();
    return this.#inTurn(() => this.#stop('app quit'));
  }

  /** Nothing is kept for a program that does not run. */
  send<Event extends { type: string }>(event: Event): void {
    const run = this.#run;
    if (run && !run.isStopping && pluginEventMatches(run.events, event.type)) run.process.send(event);
  }

  #inTurn(operation: () => Promise<void>): Promise<void> {
    return inTurn(this.#dataFolder, operation).catch((error: Error) =>
      this.#note('error', `host operation failed: ${error.message}`),
    );
  }

  async #start(): Promise<void> {
    const [plugin, integration] = [this.#around.plugins.get(this.pluginId), this.declared];
    if (this.#isClosed || !plugin || !integration) return;
    if (!plugin.enabled) return this.#setState('disabled');
    this.#missingSettings = missingRequired(plugin);
    if (this.#missingSettings.length > 0) return this.#setState('missing_settings');
    try {
      await this.#launch(plugin, integration);
    } catch (error) {
      this.#around.bridge.release(this.#key);
      this.#lastError = (error as Error).message;
      this.#note('error', `failed to spawn: ${this.#lastError}`);
      this.#setState('error');
    }
  }

  async #launch(plugin: InstalledPlugin, integration: PluginManifestIntegration): Promise<void> {
    const { pluginId, integrationId } = this;
    const { evuVersion, locale, after } = this.#around;
    const settings = effectiveSettings(plugin);
    const bridge = integration.bridge ? await this.#acquireBridge() : undefined;
    await mkdir(this.#dataFolder, { recursive: true });
    if (this.#isClosed) return; // the stop that follows gives the bridge back

    const { EVU_BRIDGE_TOKEN: _fullAccess, ...inherited } = process.env;
    const env = {
      ...inherited,
      ...integration.env,
      EVU_PLUGIN_ID: pluginId,
      EVU_PLUGIN_INTEGRATION_ID: integrationId,
      EVU_PLUGIN_DATA_DIR: this.#dataFolder,
      EVU_PLUGIN_SETTINGS: JSON.stringify(settings),
      EVU_PROTOCOL_VERSION: `${PROTOCOL_VERSION}`,
      EVU_LOCALE: locale,
    };
    const started = await SidecarProcess.start(integration.command, integration.args ?? [], plugin.installPath, env, {
      output: (line) => this.#hear(decode(line)),
      warning: (line) => this.#note('warn', line),
    });
    const viewToken = randomBytes(32).toString('hex');
    const run: Run = {
      process: started,
      events: integration.events,
      startedAt: Date.now(),
      viewToken,
      port: null,
      isStopping: false,
      cancelReadyWait: after(READY_GRACE_MS, () => {
        this.#note('warn', "no {type:'ready'} within 10s — treating as running");
        this.#setState('running');
      }),
    };
    this.#run = run;
    this.#generation++;
    void started.ended.then((how) => this.#onExit(run, how));
    this.#setState('starting');
    started.send({
      type: 'hello',
      evuVersion,
      pluginId,
      integrationId,
      settings,
      host: { views: true, viewToken, bridge },
    });
    this.#sendSnapshots();
  }

  async #acquireBridge() {
    try {
      return await this.#around.bridge.acquire(this.#key);
    } catch (error) {
      this.#note('warn', `SaaS Bridge unavailable — starting without it: ${(error as Error).message}`);
      return undefined;
    }
  }

  async #stop(reason: string): Promise<void> {
    this.#cancelRestart?.();
    this.#cancelRestart = null;
    this.#around.bridge.release(this.#key);
    const run = this.#run;
    if (!run) return this.#state === 'starting' ? this.#setState('stopped') : undefined;
    run.isStopping = true;
    run.cancelReadyWait();
    this.#note('info', `stopping (${reason})`);
    await run.process.stop(this.#around.after);
  }

  #onExit(run: Run, how: string): void {
    this.#run = null;
    run.cancelReadyWait();
    this.#around.bridge.release(this.#key);
    if (run.isStopping || this.#isClosed) {
      this.#note('info', `exited (${how})`);
      return this.#setState('stopped');
    }
    const detail = `exited unexpectedly (${how})`;
    const { exits, delayMs } = afterCrash(this.#exits, Date.now());
    this.#exits = exits;
    this.#restarts++;
    if (delayMs === undefined) {
      this.#lastError = say('gaveUp', { how });
      this.#note('error', `${detail} — ${exits.length} exits in 10 min, giving up`);
      return this.#setState('error');
    }
    this.#note('warn', `${detail} — restarting in ${delayMs / 1000}s`);
    const startAgain = async () => {
      if (this.#cancelRestart === cancel) await this.#start(); // else a stop had its turn first
    };
    const cancel = this.#around.after(delayMs, () => void this.#inTurn(startAgain));
    this.#cancelRestart = cancel;
    this.#setState('starting');
  }

  #hear(message: SidecarMessage): void {
    try {
      if (message.type === 'log') this.#note(message.level, message.message);
      else if (message.type === 'ready') this.#onReady(message.name, message.port);
      else if (message.type === 'resync') this.#sendSnapshots(message.missionId);
      else this.#around.cardNote(message.cardId, message.note, `plugin:${this.pluginId}`);
    } catch (error) {
      this.#note('warn', `message ${message.type} failed: ${(error as Error).message}`);
    }
  }

  #onReady(name: string, port: number | null | undefined): void {
    if (!this.#run) return;
    this.#run.cancelReadyWait();
    if (port !== undefined) this.#run.port = port;
    if (port === null) {
      this.#note('warn', `ignored ready.http.port: must be an integer in ${MIN_VIEW_PORT}–${MAX_VIEW_PORT}`);
    }
    this.#note('info', `ready${name && ` (${name})`}${port ? `, http port ${port}` : ''}`);
    this.#setState('running');
  }

  #sendSnapshots(missionId?: string): void {
    const type = 'board.snapshot';
    const run = this.#run;
    if (!run || run.isStopping || !pluginEventMatches(run.events, type)) return;
    try {
      run.process.sendTogether(this.#around.boardSnapshots(missionId).map((board) => ({ type, ...board })));
    } catch (error) {
      this.#note('error', `board snapshot failed: ${(error as Error).message}`);
    }
  }

  #note(level: PluginIntegrationLogLevel, message: string): void {
    if (this.#log.push({ at: Date.now(), level, message: cutLine(message) }) > MAX_LOG_ENTRIES) this.#log.shift();
    if (!this.#isClosed) this.#cancelLogPush ??= this.#around.after(LOG_PUSH_DEBOUNCE_MS, () => this.#push());
  }

  #setState(state: PluginIntegrationState): void {
    this.#state = state;
    this.#push();
    try {
      this.#around.onEndpointChange(this.pluginId, this.integrationId);
    } catch (error) {
      console.error('[plugins] endpoint listener failed:', error);
    }
  }

  #push(): void {
    this.#cancelLogPush?.();
    this.#cancelLogPush = null;
    try {
      this.#around.push(this.status);
    } catch (error) {
      console.error('[plugins] status push failed:', error);
    }
  }
}
