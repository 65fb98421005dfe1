import type { Broadcast } from '@halvek/shared/ipc/pushes';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { StateFolders } from '../state/core/context.ts';
import { maestroState } from '../state/maestro/fakeMaestro.ts';
import { MissionChatService } from './chat.ts';

/** A state for tests with its missions' chat, and pushes that services can listen to. */
export const chattingState = (fields: Partial<AppSnapshot>, folders: Partial<StateFolders> = {}) => {
  const listeners = new Set<Broadcast>([(channel, payload) => chat.handleBroadcast(channel, payload)]);
  const broadcast: Broadcast = (channel, payload) => listeners.forEach((listener) => listener(channel, payload));
  const listen = (_name: string, listener: Broadcast) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  const made = maestroState(fields, { broadcast, folders });
  const chat: MissionChatService = new MissionChatService(made.state);
  return { ...made, chat, broadcast, listen };
};
