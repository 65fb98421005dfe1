/**
 * The services of the running app. Each is null until the boot has made it, and those that the shutdown stops are null
 * again. Whoever needs a service that is made later is given a function that looks here when it is called.
 */
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { PushChannel, Pushes } from '@halvek/shared/ipc/pushes';
import type { Window } from '../../runtime/window.ts';
import type { SubscriptionUsageService } from '../cli/usage/service.ts';
import type { McpBridge } from '../mcp/bridge.ts';
import type { AppState } from '../state/index.ts';
import type { UpdateCheckService } from './updates/check.ts';

/** A service that mirrors the app's activity elsewhere. */
export interface BroadcastListener {
  handleBroadcast<C extends PushChannel>(channel: C, payload: Pushes[C]): void;
}

interface PaneEventListener {
  handlePaneEvent(event: PaneEvent): void;
}

interface Stoppable {
  stop(): unknown;
}

interface Closable {
  shutdown(): unknown;
}

interface Disposable {
  dispose(): unknown;
}

export interface Refs {
  /** Stays here after it was closed: ask `closed` first. */
  win: Window | null;
  state: AppState | null;
  mcpBridge: McpBridge | null;
  browserPanes: { restorePages(): unknown } | null;
  missionChat: BroadcastListener | null;
  evidenceWatcher: (Stoppable & { sync(): void }) | null;
  memoryPressureMonitor: Disposable | null;
  contextEngine: { close(): unknown } | null;
  imageService: Closable | null;
  usageService: SubscriptionUsageService | null;
  updateCheck: UpdateCheckService | null;
  botService: Closable | null;
  webSessions: Closable | null;
  teachService: Closable | null;
  desktopHud: Disposable | null;
  pluginIntegrations: { stopAll(): unknown } | null;
  pluginViews: { destroyAll(): unknown } | null;
  pluginBridgeAccess: Disposable | null;
  pluginInstallBridge: Stoppable | null;
  /** The decision service, or null when it is switched off. */
  ovixPort: Stoppable | null;
  /** The link to paired phones. */
  remoteLink: (BroadcastListener & Stoppable & { cancelPairing(): unknown }) | null;
  saasBridge: (Stoppable & { publish<C extends PushChannel>(channel: C, payload: Pushes[C]): void }) | null;
  streamProvider: { close(): unknown } | null;
  figmaImports: PaneEventListener | null;
  skillReviewWatcher: BroadcastListener | null;
}

export const createRefs = (): Refs => ({
  win: null,
  state: null,
  mcpBridge: null,
  browserPanes: null,
  missionChat: null,
  evidenceWatcher: null,
  memoryPressureMonitor: null,
  contextEngine: null,
  imageService: null,
  usageService: null,
  updateCheck: null,
  botService: null,
  webSessions: null,
  teachService: null,
  desktopHud: null,
  pluginIntegrations: null,
  pluginViews: null,
  pluginBridgeAccess: null,
  pluginInstallBridge: null,
  ovixPort: null,
  remoteLink: null,
  saasBridge: null,
  streamProvider: null,
  figmaImports: null,
  skillReviewWatcher: null,
});
