import type { Broadcast } from '@halvek/shared/ipc/pushes';

/** Lets a service hear every push from now on. The name is for the log; the result ends the listening. */
export type Listen = (name: string, listener: Broadcast) => () => void;

/**
 * The one way by which changes leave the main process: to the window, and to the services that mirror the app's activity
 * elsewhere. All get the same record, in the order of their coming and in the caller's turn; who is not there now gets
 * nothing later.
 */
export const createBroadcast = (): { broadcast: Broadcast; listen: Listen } => {
  const listeners = new Set<{ name: string; listener: Broadcast }>();
  return {
    broadcast: (channel, payload) => {
      for (const { name, listener } of listeners) {
        try {
          listener(channel, payload);
        } catch (error) {
          console.error(`[broadcast] ${name} failed on ${channel}:`, error); // the others still get it
        }
      }
    },
    listen: (name, listener) => {
      const entry = { name, listener };
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },
  };
};
