import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { PushChannel, Pushes } from '@halvek/shared/ipc/pushes';
import { stripAnsi } from '../../panes/detect.ts';
import type { AppState } from '../../state/index.ts';
import type { MissionChatMessage } from '../../state/missions/chatMessage.ts';
import { REMOTE_LIMITS } from '../wire/limits.ts';
import type { PaneSubscription, RemotePeerSession } from './session.ts';
import { splitChunks, toRemoteMessage, toRemoteSnapshot } from './views.ts';

type State = Pick<AppState, 'get' | 'getSettings' | 'panes'>;

/** Changes without a pause hold a snapshot back no longer. */
const SNAPSHOT_MAX_WAIT_MS = 2000;
/** Of more output within one batch, the phone gets the end. */
const MAX_BATCH_CHARS = 64_000;

const CHANGES: readonly PushChannel[] = ['state:patch', 'mission:update', 'task:update'];

/** What phones are told unasked. Nothing is built while none of them listens. */
export class PhonePushes {
  readonly #state: State;
  readonly #sessions: ReadonlyMap<string, RemotePeerSession>;
  #timer: NodeJS.Timeout | undefined;
  #burstBegan: number | undefined;
  #lastPushed = '';

  constructor(state: State, sessions: ReadonlyMap<string, RemotePeerSession>) {
    this.#state = state;
    this.#sessions = sessions;
  }

  handleBroadcast<C extends PushChannel>(channel: C, payload: Pushes[C]): void {
    const event = channel === 'pane:event' ? (payload as PaneEvent) : null;
    if (event?.type === 'data') this.#onPaneData(event.paneId, event.chunk);
    else if (event?.type === 'status' || CHANGES.includes(channel)) this.#scheduleSnapshot();
  }

  publishMissionMessage(entry: MissionChatMessage): void {
    for (const phone of this.#audience()) {
      phone.tell('mission.message', { missionId: entry.missionId, message: toRemoteMessage(entry) });
    }
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  #audience(): RemotePeerSession[] {
    return [...this.#sessions.values()].filter(({ online, pending }) => online && !pending);
  }

  #scheduleSnapshot(): void {
    if (this.#audience().length === 0) {
      this.#lastPushed = ''; // who comes back fetches this state, and must hear if it returns to the last one
      return;
    }
    const left = (this.#burstBegan ??= Date.now()) + SNAPSHOT_MAX_WAIT_MS - Date.now();
    if (left <= 0) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#flushSnapshot(), Math.min(left, REMOTE_LIMITS.snapshotDebounceMs));
  }

  #flushSnapshot(): void {
    this.#burstBegan = undefined;
    const audience = this.#audience();
    const snapshot = audience.length > 0 && toRemoteSnapshot(this.#state.get());
    const text = JSON.stringify(snapshot);
    if (text === this.#lastPushed) return;
    this.#lastPushed = text;
    if (snapshot) for (const phone of audience) phone.tell('snapshot.changed', snapshot);
  }

  #onPaneData(paneId: string, chunk: string): void {
    for (const phone of this.#sessions.values()) {
      const subscription = phone.subscriptions.get(paneId);
      if (!subscription) continue;
      subscription.buffer = (subscription.buffer + stripAnsi(chunk)).slice(-MAX_BATCH_CHARS);
      this.#flushSoon(phone, paneId, subscription);
    }
  }

  #flushSoon(phone: RemotePeerSession, paneId: string, subscription: PaneSubscription): void {
    subscription.timer ??= setTimeout(
      () => this.#flushOutput(phone, paneId, subscription),
      REMOTE_LIMITS.paneOutputThrottleMs,
    );
  }

  #flushOutput(phone: RemotePeerSession, paneId: string, subscription: PaneSubscription): void {
    if (!this.#state.getSettings().remoteAllowPaneControl) return phone.unsubscribeAll();
    const { buffer, reader } = subscription;
    const screen = this.#state.panes.screenText(paneId);
    const text = screen === null ? buffer : reader.read(screen);
    Object.assign(subscription, { buffer: '', timer: undefined });
    for (const chunk of splitChunks(text, REMOTE_LIMITS.paneOutputChunkMaxChars)) {
      phone.tell('pane.output', { paneId, chunk });
    }
    if (screen !== null && reader.isMoving) this.#flushSoon(phone, paneId, subscription);
  }
}
