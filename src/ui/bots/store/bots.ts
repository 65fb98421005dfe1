/** `useBots`: what the bots screen shows, and what is happening right now. The lasting rows are in `useApp`. */
import type { BotPresence } from '@halvek/shared/domain/bot/bot';
import type { BotMessage, BotMessageAttachment } from '@halvek/shared/domain/bot/conversation';
import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import type { BotSchedule } from '@halvek/shared/domain/bot/schedule';
import { create } from 'zustand';
import { useApp } from '../../store/app.ts';
import { createDrafts, forgetDraftsOf, waitingBehind, waitingIn } from '../../store/drafts.ts';

export type RoleFilter = 'all' | 'coordinator' | 'specialist';
export type TemplateId = 'secretary' | 'flights' | 'research';
export type Prefill = { template: TemplateId } | { specialty: string };

export interface Builder {
  /** Counts the openings: each gets a fresh form. */
  opening: number;
  mode: 'create' | 'edit';
  botId: string | null;
  prefill?: Prefill | undefined;
  /** The chat to go back to. */
  origin: { botId: string } | null;
}

const NEW_BOT = 'new bot ';
/** Where its form is kept. What a new bot begins with has a form of its own. */
export const placeOfBuilder = ({ botId, prefill }: Pick<Builder, 'botId' | 'prefill'>): string =>
  botId ? `${botId} profile` : NEW_BOT + JSON.stringify(prefill ?? {});
/** So that "New bot" leads to each that is half-written: what one of them began with may be on offer no more. */
const halfWritten = (): Prefill | undefined => {
  const place = waitingIn(placeOfBuilder({ botId: null })) ? undefined : waitingBehind(NEW_BOT);
  return place && JSON.parse(place.slice(NEW_BOT.length));
};

export interface Thread {
  /** Oldest first. */
  messages: readonly BotMessage[];
  hasMore: boolean;
  status: 'idle' | 'loading' | 'ready' | 'error';
  loadingEarlier: boolean;
}
export const EMPTY_THREAD: Thread = { messages: [], hasMore: false, status: 'idle', loadingEarlier: false };

export interface FailedSend {
  id: string;
  conversationId: string;
  text: string;
  attachments?: BotMessageAttachment[] | undefined;
}
/** A file of the message that is being written. */
export interface PendingAttachment {
  key: string;
  name: string;
  /** Once it is uploaded. */
  attachment?: BotMessageAttachment;
}
export interface Tray {
  files: readonly PendingAttachment[];
  /** Why the last one was refused. */
  error: string | null;
}
export const EMPTY_TRAY: Tray = { files: [], error: null };
export interface Search {
  runId: string;
  botId: string;
  query: string;
  matches: { botId: string; name: string }[];
  /** They fit, but the person has declined that they are asked. */
  declined: { botId: string; name: string }[];
  at: number;
}
/** How much the bot had written when a delegation began. */
interface TextOffset {
  messageId: string;
  offset: number;
}
export interface Presence {
  presence: BotPresence;
  servingBotId: string | null;
}
export interface Progress {
  line: string;
  at: number;
}
export interface Activity {
  tool: string;
  isQueued?: boolean | undefined;
  /** Set while the model service is busy: when it is asked again, or null when that is not known. */
  retryAt?: number | null;
}
export interface Follow {
  botId: string;
  conversationId: string;
  runId: string;
  scheduleId: string;
}

type ById<T> = Readonly<Record<string, T>>;

const initial = {
  view: 'gallery' as 'gallery' | 'chat' | 'builder' | 'schedules',
  botId: null as string | null,
  builder: null as Builder | null,
  /** A schedule's conversation; null for the bot's main one. */
  chatConversationId: null as string | null,
  filter: 'all' as RoleFilter,
  query: '',
  /** A run's id, or "latest". */
  inspectorRunId: null as string | null,
  /** By bot: a text to put into its composer once. */
  armed: {} as ById<string>,
  builderDirty: false,
  /** Held back by the question about unsaved changes. */
  pendingNav: null as (() => unknown) | null,
  follow: null as Follow | null,
  announcement: null as { id: number; text: string } | null,

  threads: {} as ById<Thread>,
  /** By message: what has come since its text in the thread. Only the growing text itself listens to it. */
  streamed: {} as ById<string>,
  /** By conversation: what waits there with the text, also while another screen shows. */
  trays: {} as ById<Tray>,
  liveDelegations: {} as ById<BotDelegation>,
  progress: {} as ById<Progress>,
  textOffsets: {} as ById<TextOffset>,
  searches: {} as ById<readonly Search[]>,
  presence: {} as ById<Presence>,
  /** By conversation. */
  activeRuns: {} as ById<string>,
  runStarts: {} as ById<number>,
  activity: {} as ById<Activity>,
  /** By run: why it failed, in the words of the bot's program. */
  /** The last ones: a late list of running ones must not bring them back. */
  finishedRuns: [] as readonly string[],

  schedules: {} as ById<BotSchedule>,
  schedulesState: 'idle' as 'idle' | 'loading' | 'ready' | 'error',
};
export type BotsState = typeof initial;

export const useBots = create<BotsState>()(() => initial);
const { getState: get, setState: set } = useBots;

/** By conversation: messages that were refused. Like a half-written one, they wait there with their files, over a restart too. */
export const useFailedSends = createDrafts<readonly FailedSend[]>('unsent');

export const without = <T>(map: ById<T>, key: string): ById<T> => {
  if (!Object.hasOwn(map, key)) return map;
  const { [key]: _, ...rest } = map;
  return rest;
};

export const reset = (): void => set(initial);

const elsewhere = { builder: null, builderDirty: false, chatConversationId: null, inspectorRunId: null };
let openings = 0;

export const openGallery = (): void => set({ ...elsewhere, view: 'gallery', botId: null });
export const openSchedules = (botId: string): void => set({ ...elsewhere, view: 'schedules', botId });

export const openChat = (botId: string, conversationId: string | null = null): void =>
  set((now) => ({
    ...elsewhere,
    view: 'chat',
    botId,
    chatConversationId: conversationId,
    inspectorRunId: now.botId === botId && conversationId === null ? now.inspectorRunId : null,
  }));

export const openBuilder = (mode: Builder['mode'], botId: string | null = null, offered?: Prefill): void =>
  set((now) => {
    const fromChat = now.view === 'chat' && now.botId ? { botId: now.botId } : null;
    const prefill = botId ? undefined : (offered ?? halfWritten());
    const builder = { opening: ++openings, mode, botId, prefill, origin: now.builder ? now.builder.origin : fromChat };
    return { view: 'builder', builder, botId, inspectorRunId: null, builderDirty: false };
  });

export const cancelBuilder = (): void => {
  const origin = useApp.getState().bots.find(({ id }) => id === get().builder?.origin?.botId);
  if (origin) openChat(origin.id);
  else openGallery();
};

/** Goes at once, unless the builder has unsaved changes: then the person is asked first. */
export const guardedNav = (go: () => unknown): void => {
  if (get().view === 'builder' && get().builderDirty) set({ pendingNav: go });
  else go();
};

export const resolvePendingNav = (proceed: boolean): void => {
  const { pendingNav, builder } = get();
  set({ pendingNav: null });
  if (!proceed || !pendingNav) return;
  if (builder) forgetDraftsOf(placeOfBuilder(builder));
  set({ builderDirty: false });
  pendingNav();
};

export const closeInspector = (): void => set({ inspectorRunId: null });
/** The cursor goes into the field for messages to the bot, and a text with it. */
export const arm = (botId: string, text = ''): void => set(({ armed }) => ({ armed: { ...armed, [botId]: text } }));
export const disarm = (botId: string): void => set(({ armed }) => ({ armed: without(armed, botId) }));

/** For screen readers. The same text twice is said twice. */
export const announce = (text: string): void =>
  set(({ announcement }) => ({ announcement: { id: (announcement?.id ?? 0) + 1, text } }));

export const setThread = (conversationId: string, patch: Partial<Thread>): void =>
  set(({ threads }) => ({ threads: { ...threads, [conversationId]: { ...threadOf(conversationId), ...patch } } }));
export const threadOf = (conversationId: string): Thread => get().threads[conversationId] ?? EMPTY_THREAD;

/**
 * Each takes the place of the one with its id, or its own place by time. Of a thread that nobody has opened only the answer
 * that still grows is kept: the rest is read when it opens, and bots can talk for weeks.
 */
export const upsertMessages = (conversationId: string, messages: readonly BotMessage[]): void => {
  const { status, messages: held } = threadOf(conversationId);
  const byId = new Map([...held, ...messages].map((message) => [message.id, message]));
  const all = [...byId.values()].filter((message) => status !== 'idle' || message.status === 'streaming');
  setThread(conversationId, { messages: all.sort((a, b) => a.createdAt - b.createdAt) });
};

export const setSchedules = (list: readonly BotSchedule[]): void =>
  set({ schedules: Object.fromEntries(list.map((schedule) => [schedule.id, schedule])), schedulesState: 'ready' });

/** A reply may come after a newer push. */
export const upsertSchedule = (schedule: BotSchedule): void =>
  set(({ schedules }) =>
    (schedules[schedule.id]?.updatedAt ?? 0) > schedule.updatedAt
      ? {}
      : { schedules: { ...schedules, [schedule.id]: schedule } },
  );
export const removeSchedule = (scheduleId: string): void => {
  set(({ schedules }) => ({ schedules: without(schedules, scheduleId) }));
  forgetDraftsOf(scheduleId);
};
