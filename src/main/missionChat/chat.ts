import { randomUUID } from 'node:crypto';
import type { Attachment } from '@halvek/shared/domain/attachment';
import { BUSY_MISSION, type Mission, MISSION_ENDED, type MissionStatus } from '@halvek/shared/domain/mission';
import type { Task } from '@halvek/shared/domain/task';
import type { PushChannel, Pushes, UserNotice } from '@halvek/shared/ipc/pushes';
import { SaasBridgeError } from '../common/saasBridgeError.ts';
import type { AppState } from '../state/index.ts';
import type { MissionChatMessage } from '../state/missions/chatMessage.ts';
import { ONLY_FILES } from '../state/missions/personsWords.ts';
import { missionLine, taskLine } from './chatTexts.ts';

type State = Pick<AppState, 'get' | 'missionLists' | 'missions'>;

/** Entries that are kept of each mission. */
export const RING_MAX = 500;
/** The tasks of one plan are announced one by one, in one go. */
export const PLAN_BATCH_MS = 20;

interface ChatOptions {
  now?: () => number;
  newId?: () => string;
}

/** Tells each mission as a conversation, from what the app announces and what the maestro says. */
export class MissionChatService {
  readonly #state: State;
  readonly #options: ChatOptions;
  /** Of the missions that were asked for or have news since the start. */
  readonly #rings = new Map<string, MissionChatMessage[]>();
  readonly #knownTasks = new Set<string>();
  /** Titles of new tasks by their ids, until they are told as one plan. */
  readonly #plans = new Map<string, Map<string, string>>();
  readonly #statuses = new Map<string, MissionStatus>();
  readonly #listeners = new Set<(message: MissionChatMessage) => void>();
  /** What is on its way to a maestro through us, each after its mission's id. */
  readonly #sending = new Set<string>();

  constructor(state: State, options: ChatOptions = {}) {
    this.#state = state;
    this.#options = options;
    // What is there at the start is no news: a task that fails would be told as a new plan, a renamed mission as done.
    const { missions, tasks } = state.get();
    for (const { id } of tasks) this.#knownTasks.add(id);
    for (const { id, status } of missions) if (MISSION_ENDED.includes(status)) this.#statuses.set(id, status);
  }

  /** The listener gets each new entry at once. The result ends that. */
  onMessage(listener: (message: MissionChatMessage) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  handleBroadcast<C extends PushChannel>(channel: C, payload: Pushes[C]): void {
    if (channel === 'task:update') this.#onTaskUpdate(payload as Task);
    else if (channel === 'mission:update') this.#onMissionUpdate(payload as Mission);
    else if (channel === 'user:notify') this.#onNotify(payload as UserNotice);
  }

  /** The newest entries after `since`, the oldest first. */
  list(missionId: string, since: number, limit: number): MissionChatMessage[] {
    const brief = briefMessage(this.#requireMission(missionId));
    return [...brief, ...this.#ring(missionId)]
      .filter(({ at }) => at > since)
      .sort((a, b) => a.at - b.at)
      .slice(-limit);
  }

  /** Hands the user's words to the maestro. What it did not take leaves no trace in the conversation. */
  async sendUserMessage(
    missionId: string,
    text: string,
    attachments: readonly Attachment[] = [],
  ): Promise<MissionChatMessage> {
    const { missions } = this.#state;
    const mission = this.#requireMission(missionId);
    if (!missions.goesOnByMessage(missionId)) this.#requireMaestro(mission);
    else if (missions.reopenBlockedByBudget(missionId)) {
      throw new SaasBridgeError(409, 'BUDGET_EXCEEDED', missions.budgetBlockedMessage());
    }

    const prompt = text.trim() || attachments.length === 0 ? text : ONLY_FILES;
    const sent = `${missionId} ${prompt}`;
    this.#sending.add(sent);
    try {
      const { accepted } = await missions.sendUserMessage(missionId, prompt, attachments);
      if (!accepted) throw unavailable('The maestro did not accept the message right now — retry shortly.');
    } finally {
      this.#sending.delete(sent);
    }
    return this.#appendUser(missionId, text, attachments);
  }

  /** What the user has told the maestro, at the desk too. */
  appendUserSay(missionId: string, text: string, attachments: readonly Attachment[]): void {
    if (!this.#sending.has(`${missionId} ${text}`)) this.#appendUser(missionId, text, attachments);
  }

  /** null for what is no part of the conversation, such as the user's own words repeated. */
  appendMaestroSay(missionId: string, said: string): MissionChatMessage | null {
    const text = said.trim();
    if (!text || !this.#state.missions.findMission(missionId)) return null;
    const lastOfUser = this.#ring(missionId).findLast(({ role }) => role === 'user');
    if (text === lastOfUser?.text.trim()) return null;
    return this.#append(missionId, { role: 'maestro', kind: 'message', text });
  }

  #appendUser(missionId: string, text: string, attachments: readonly Attachment[]): MissionChatMessage {
    const files = attachments.length > 0 && { attachments: listed(missionId, attachments) };
    return this.#append(missionId, { role: 'user', kind: 'message', text, ...files });
  }

  #onTaskUpdate(task: Task): void {
    const { id: taskId, missionId, title, status } = task;
    if (!taskId || !missionId) return;
    if (this.#knownTasks.has(taskId)) {
      const text = taskLine(task);
      this.#append(missionId, { role: 'system', kind: 'task', text, meta: { taskId, status } });
      return;
    }
    this.#knownTasks.add(taskId);
    const plan = this.#plans.get(missionId);
    if (plan) {
      plan.set(taskId, title);
      return;
    }
    this.#plans.set(missionId, new Map([[taskId, title]]));
    setTimeout(() => this.#tellPlan(missionId), PLAN_BATCH_MS).unref();
  }

  #tellPlan(missionId: string): void {
    const titles = [...(this.#plans.get(missionId)?.values() ?? [])];
    this.#plans.delete(missionId);
    const text = titles.map((title, at) => `${at + 1}. ${title}`).join('\n');
    this.#append(missionId, { role: 'maestro', kind: 'plan', text });
  }

  #onMissionUpdate(mission: Readonly<Mission>): void {
    const { id, status } = mission;
    if (!id || status === (this.#statuses.get(id) ?? lastStatus(this.#ring(id)) ?? 'draft')) return;
    this.#statuses.set(id, status);
    const text = missionLine(mission);
    if (status === 'done') this.#append(id, { role: 'maestro', kind: 'summary', text });
    else this.#append(id, { role: 'system', kind: 'status', text, meta: { status } });
  }

  #onNotify({ message, level, missionId, cardId, paneId }: UserNotice): void {
    if (!message || !missionId) return;
    this.#append(missionId, {
      role: 'maestro',
      kind: 'notify',
      text: message,
      level: level === 'warn' || level === 'error' ? level : 'info',
      meta: { ...(cardId && { cardId }), ...(paneId && { paneId }) },
    });
  }

  #append(missionId: string, entry: Omit<MissionChatMessage, 'id' | 'missionId' | 'at'>): MissionChatMessage {
    const { now = Date.now, newId = randomUUID } = this.#options;
    const ring = this.#ring(missionId);
    // Readers page by time, so no two entries may share one: an abort writes five within a millisecond.
    const before = ring.at(-1)?.at ?? this.#state.missions.findMission(missionId)?.startedAt ?? 0;
    const message = { id: newId(), missionId, at: Math.max(now(), before + 1), ...entry };
    ring.push(message);
    if (ring.length > RING_MAX) ring.shift();
    this.#store(message);
    for (const listener of this.#listeners) listener(message);
    return message;
  }

  #ring(missionId: string): MissionChatMessage[] {
    let ring = this.#rings.get(missionId);
    if (!ring) {
      ring = unlessFailed(() => this.#state.missionLists.getMissionChat(missionId)) ?? [];
      this.#rings.set(missionId, ring);
      const mission = this.#state.missions.findMission(missionId);
      if (mission && ring.length > 0) this.#onMissionUpdate(mission); // the end of the app has paused it
    }
    return ring;
  }

  #store(message: MissionChatMessage): void {
    if (!this.#state.missions.findMission(message.missionId)) return; // nobody would delete it any more
    unlessFailed(() => this.#state.missionLists.addMissionChat(message, RING_MAX));
  }

  #requireMaestro({ id, status }: Readonly<Mission>): void {
    if (!BUSY_MISSION.includes(status)) {
      throw unavailable(`Mission "${id}" is ${status} — the maestro is not accepting messages right now.`);
    }
    const isMaestro = this.#state
      .get()
      .panes.some(({ missionId, engine, closedAt }) => missionId === id && engine === 'maestro' && closedAt === null);
    if (!isMaestro) throw unavailable(`Mission "${id}" has no live maestro pane to receive the message.`);
  }

  #requireMission(missionId: string): Readonly<Mission> {
    const mission = this.#state.missions.findMission(missionId);
    if (mission) return mission;
    throw new SaasBridgeError(404, 'NOT_FOUND', `Mission "${missionId}" does not exist.`);
  }
}

const unavailable = (message: string) => new SaasBridgeError(409, 'MAESTRO_UNAVAILABLE', message);

/** The conversation goes on without the disk. What was not written is missing after a restart. */
const unlessFailed = <T>(access: () => T): T | undefined => {
  try {
    return access();
  } catch (error) {
    console.error('[chat] the stored conversation of a mission could not be reached:', error);
    return undefined;
  }
};

/** As it was last told. */
const lastStatus = (ring: readonly MissionChatMessage[]): string | undefined => {
  const told = ring.findLast(({ kind }) => kind === 'status' || kind === 'summary');
  return told?.kind === 'summary' ? 'done' : told?.meta?.status;
};

/** A file that was never uploaded has no id of its own. */
const listed = (missionId: string, files: readonly Attachment[]) =>
  files.map(({ id, name, mime, size }, at) => ({ id: id ?? `${missionId}:attachment:${at}`, name, mime, size }));

/** Made anew each time, so that it is there after a restart, too. */
const briefMessage = ({ id, brief, startedAt, attachments }: Readonly<Mission>): MissionChatMessage[] =>
  brief
    ? [
        {
          id: `brief:${id}`,
          missionId: id,
          at: startedAt,
          role: 'user',
          kind: 'brief',
          text: brief,
          ...(attachments.length > 0 && { attachments: listed(id, attachments) }),
        },
      ]
    : [];
