import type { Broadcast, PushChannel, Pushes } from '@halvek/shared/ipc/pushes';
import type { Refs } from './refs.ts';
import type { WindowPushes } from './windowPushes.ts';

/**
 * The one way by which changes leave the main process: to the window, and to the services that mirror the app's activity
 * elsewhere. All get the same record, in this order and in the caller's turn; who is not there now gets nothing later.
 */
export const createBroadcast =
  (refs: Refs, window: Pick<WindowPushes, 'push'>): Broadcast =>
  <C extends PushChannel>(channel: C, payload: Pushes[C]) => {
    const tell = (listener: string, hand: () => void) => {
      try {
        hand();
      } catch (error) {
        console.error(`[broadcast] ${listener} failed on ${channel}:`, error); // the others still get it
      }
    };
    tell('window', () => window.push(channel, payload));
    if (channel === 'state:patch') tell('evidence watcher', () => refs.evidenceWatcher?.sync());
    if (channel === 'pane:event') {
      const event = payload as Pushes['pane:event'];
      tell('figma imports', () => refs.figmaImports?.handlePaneEvent(event));
      tell('running services', () => refs.state?.runningServices?.handlePaneEvent?.(event));
    }
    tell('mission chat', () => refs.missionChat?.handleBroadcast(channel, payload));
    tell('skill review watcher', () => refs.skillReviewWatcher?.handleBroadcast(channel, payload));
    tell('companion bridge', () => refs.saasBridge?.publish(channel, payload));
    tell('phone link', () => refs.remoteLink?.handleBroadcast(channel, payload));
  };
