/** What the main process tells the UI unasked. Payloads are typed, not parsed: they come from our own services. */
import type { BoardAttachment } from '../domain/board.ts';
import type { BotEvent } from '../domain/bot/event.ts';
import type { BrowserAnnotateState } from '../domain/browserAnnotation.ts';
import type { ContextEngineChanged } from '../domain/contextEngine/knowledge.ts';
import type { DependencyInstallProgress } from '../domain/dependencies.ts';
import type { EvolutionChanged } from '../domain/evolution/views.ts';
import type { UpdateStatus } from '../domain/appUpdate.ts';
import type { FigmaAuthRequest } from '../domain/integrations.ts';
import type { Mission } from '../domain/mission.ts';
import type { PaneEvent } from '../domain/paneEvent.ts';
import type { PluginIntegrationStatus, PluginViewState } from '../domain/plugin.ts';
import type { ProviderSubscriptionUsage } from '../domain/subscriptionUsage.ts';
import type { Task } from '../domain/task.ts';
import type { WebSessionEvent } from '../domain/web/event.ts';
import type { HalvekAgentState, HalvekCommandRequest, HalvekRealtimeEvent } from './halvek.ts';
import type { IntegrationAuthRequest } from './integrationAuth.ts';
import type { VoiceAnnouncement } from './records.ts';
import type { RemoteChanged } from './remote.ts';
import type { AppSnapshot } from './snapshot.ts';

/** How much memory is left, and who uses it. */
export interface MemoryPressureSnapshot {
  host: { totalBytes: number; availableBytes: number; source: string; sampledAt: number };
  panes: { paneId: string; pids: number[]; rssBytes: number; sampledAt: number }[];
  evuRssBytes: number;
  pressure: 'ok' | 'tight' | 'critical';
}

/** A notice for the person, with the ids of what caused it. */
export interface UserNotice {
  message: string;
  level: 'info' | 'warn' | 'error' | 'final';
  missionId?: string | null;
  paneId?: string;
  cardId?: string;
  [cause: string]: unknown;
}

/** What the strip above all windows says while a bot controls the computer. */
export interface DesktopStrip extends Pick<
  Extract<BotEvent, { type: 'desktop.activity' }>,
  'botId' | 'runId' | 'action' | 'target' | 'via'
> {
  botName: string;
  /** Null while the action is under way. */
  ok: boolean | null;
  /** It begins when the person does not type. */
  waits?: boolean;
}

/** The pushes that the UI can subscribe to. */
export interface WindowPushes {
  /** Whole values of the keys that changed. */
  'state:patch': Partial<AppSnapshot>;
  /**
   * "changes" could not be written, such as to a full disk; the app goes on trying. New "secrets" are in memory only
   * while the keyring is locked.
   */
  'state:unsaved': 'changes' | 'secrets' | false;
  'mission:update': Mission;
  'task:update': Task;
  'pane:event': PaneEvent;
  'bots:event': BotEvent;
  'bots:desktopStrip': DesktopStrip;
  'web:event': WebSessionEvent;
  'halvek:command': HalvekCommandRequest;
  /** What the app asks before it does what an agent wants; null once that is answered or too old. */
  'halvek:question': { question: string | null };
  'halvek:agentState': HalvekAgentState;
  'halvek:realtimeEvent': HalvekRealtimeEvent;
  'voice:announce': VoiceAnnouncement;
  'contextEngine:changed': ContextEngineChanged;
  'evolution:changed': EvolutionChanged;
  'plugins:integrationStatus': PluginIntegrationStatus;
  'plugins:viewState': PluginViewState | { pluginId: string; removed: true };
  'setup:progress': DependencyInstallProgress;
  'update:changed': UpdateStatus;
  'subscriptionUsage:changed': ProviderSubscriptionUsage[];
  'remote:changed': RemoteChanged;
  'memory:pressure': MemoryPressureSnapshot;
  'browser:annotate:state': BrowserAnnotateState;
  'window:state': { maximized: boolean };
  /** The desktop was to close the window, which has stayed, as its web pages have been used. */
  'window:closing': Record<string, never>;
  /** The person uses the window again, after a while elsewhere. */
  'window:returned': Record<string, never>;
}

/** Pushes that only services of the main process listen to. */
interface InternalPushes {
  'user:notify': UserNotice;
  'board:evidence': { cardId: string; missionId: string; attachment: BoardAttachment; size: number };
  'figma:auth': FigmaAuthRequest;
  'integration:auth': IntegrationAuthRequest;
}

export type Pushes = WindowPushes & InternalPushes;
export type PushChannel = keyof Pushes;

/** The one way by which changes leave the main process. */
export type Broadcast = <C extends PushChannel>(channel: C, payload: Pushes[C]) => void;
