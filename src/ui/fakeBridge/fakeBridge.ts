/**
 * The bridge without a main process, for tests and for looking at screens in any browser. It answers the calls that it
 * was given a reply for, and refuses every other one with the channel's name.
 */
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { ChannelName, Data, Input } from '@halvek/shared/ipc/channels/index';
import type { WindowPushes } from '@halvek/shared/ipc/pushes';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { createEvu, type Evu, type Platform } from '../../bridge/createEvu.ts';

export type Replies = {
  [C in ChannelName]?: Data<C> | ((input: Input<C>) => Data<C> | Promise<Data<C>>);
};

interface FakeBridgeOptions {
  snapshot?: AppSnapshot;
  replies?: Replies;
  platform?: Platform;
}

export const createFakeBridge = ({ snapshot, replies = {}, platform = 'linux' }: FakeBridgeOptions = {}) => {
  const calls: { channel: string; input: unknown }[] = [];
  const listeners = new Map<string, Set<(payload: never) => void>>();
  const printed = new Map<string, string>();

  const push = <C extends keyof WindowPushes>(channel: C, payload: WindowPushes[C]) => {
    for (const listener of listeners.get(channel) ?? []) listener(payload as never);
  };

  const known: Record<string, unknown> = {
    ...(snapshot && { 'app:snapshot': snapshot }),
    'pane:scrollback': ({ paneId }: { paneId: string }) => {
      const data = printed.get(paneId) ?? '';
      return { data, end: data.length };
    },
    ...replies,
  };

  const evu: Evu = createEvu(
    {
      call: async (channel, input) => {
        calls.push({ channel, input });
        if (!Object.hasOwn(known, channel)) {
          return { ok: false, code: 'HANDLER_ERROR', message: `The fake bridge has no reply for ${channel}` };
        }
        const reply = known[channel];
        try {
          return { ok: true, data: typeof reply === 'function' ? await reply(input) : reply };
        } catch (error) {
          return { ok: false, code: 'HANDLER_ERROR', message: String((error as Error).message), ...(error as object) };
        }
      },
      on: (channel, listener) => {
        const all = listeners.get(channel) ?? new Set();
        listeners.set(channel, all.add(listener));
        return () => void all.delete(listener);
      },
    },
    platform,
  );

  return {
    evu,
    /** Every request, in order. */
    calls,
    /** What was asked on one channel. */
    inputs: <C extends ChannelName>(channel: C): Input<C>[] =>
      calls.filter((call) => call.channel === channel).map((call) => call.input as Input<C>),
    push,
    /** Plays output of a pane's program, with the offsets by which terminals put it in its place. */
    print: (paneId: string, chunk: string) => {
      const before = printed.get(paneId) ?? '';
      printed.set(paneId, before + chunk);
      push('pane:event', { type: 'data', paneId, chunk, offset: before.length } satisfies PaneEvent);
    },
    /** Makes `evu` this bridge. Tests call it before they draw. */
    install: () => {
      globalThis.evu = evu;
    },
  };
};
export type FakeBridge = ReturnType<typeof createFakeBridge>;

/** Makes a reply fail as the main process would: `() => refuse('MISSION_RUNNING', 'Stop the mission first.')`. */
export const refuse = (code: string, message: string): never => {
  throw Object.assign(new Error(message), { code });
};
