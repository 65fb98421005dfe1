/** The two ways through which every method of `evu` goes. */
import type { Call } from '@halvek/shared/ipc/channels/index';
import type { WindowPushes } from '@halvek/shared/ipc/pushes';
import type { IpcReply } from '@halvek/shared/ipc/reply';

export type Listener<C extends keyof WindowPushes> = (payload: WindowPushes[C]) => void;

/** Listens to one kind of push; the returned function ends it. */
type On = <C extends keyof WindowPushes>(channel: C, listener: Listener<C>) => () => void;

export interface Wire {
  call: Call;
  on: On;
  /** Tells the main process something to which there is no answer. */
  post: (channel: string) => void;
}

/** The page's own half of the connection. */
export interface Transport {
  call: (channel: string, input?: unknown) => Promise<unknown>;
  on: (channel: string, listener: (payload: any) => void) => () => void;
}

export const createWire = (page: Transport): Wire => ({
  call: async (channel, ...input) => {
    const reply = (await page.call(channel, ...input)) as IpcReply<any>;
    if (!reply.ok) throw new Error(`[${reply.code}] ${reply.message}`);
    return reply.data;
  },
  on: (channel, listener) =>
    // A function of its own, so that a listener given twice hears everything twice and can leave once.
    page.on(channel, (payload) => {
      try {
        return listener(payload);
      } catch (error) {
        console.error(error); // it must not keep the push from the others, nor end the stream that brings them
      }
    }),
  post: (channel) => void page.call(channel).catch(() => {}), // nobody waits to hear of a failure
});
