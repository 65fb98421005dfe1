import type { Mission } from '@halvek/shared/domain/mission';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { Task } from '@halvek/shared/domain/task';
import type { PushChannel, Pushes, UserNotice } from '@halvek/shared/ipc/pushes';
import { textOf } from '../common/jsonFields.ts';
import type { StateView } from '../state/index.ts';

export interface AuditEntry {
  at: number;
  kind: 'task' | 'mission' | 'pane' | 'notify' | 'card' | 'evidence';
  actor: string;
  missionId: string | null;
  /** In replies only. "global": a notice that names no mission, which shows in the trail of each. */
  scope?: 'mission' | 'global';
  taskId?: string | undefined;
  paneId?: string | undefined;
  cardId?: string | undefined;
  importId?: string | undefined;
  message: string;
}
type Happening = Omit<AuditEntry, 'at'>;

export const RING_MAX = 1000;
/** The same notice about nothing in particular is news again after this time. */
const UNCORRELATED_DEDUP_MS = 2000;

const idsOf = ({ missionId, cardId, taskId, paneId, importId }: Happening) => [
  missionId,
  cardId,
  taskId,
  paneId,
  importId,
];
const subjectOf = (entry: Happening) => [entry.kind, ...idsOf(entry)].join('|');
const withDetail = (text: string, mark: string, detail: string | null) => (detail ? text + mark + detail : text);

/** The state holds the present only. This remembers what has passed, in memory, and tells a mission's time line. */
export class AuditTrail {
  readonly #snapshot: () => StateView;
  readonly #now: () => number;
  readonly #ring: AuditEntry[] = [];
  readonly #lastOfSubject = new Map<string, AuditEntry>();

  constructor(snapshot: () => StateView, now = Date.now) {
    this.#snapshot = snapshot;
    this.#now = now;
  }

  record<C extends PushChannel>(channel: C, payload: Pushes[C]): void {
    if (channel === 'task:update') this.#push(this.#ofTask(payload as Task));
    else if (channel === 'pane:event') this.#recordPane(payload as PaneEvent);
    else if (channel === 'mission:update') {
      const { id, name, status } = payload as Mission;
      this.#push({ kind: 'mission', actor: 'maestro', missionId: id, message: `mission "${name}" is ${status}` });
    } else if (channel === 'user:notify') {
      const { message, level, missionId = null, cardId, paneId, importId } = payload as UserNotice;
      const ids = { missionId, cardId, paneId, importId: textOf(importId) };
      if (message) this.#push({ kind: 'notify', actor: 'evu', ...ids, message: `[${level}] ${message}` });
    }
  }

  /** The mission's newest entries, the oldest first. */
  of(mission: Readonly<Mission>, limit: number): AuditEntry[] {
    const { id: missionId, name, mode, status, summary, startedAt, finishedAt } = mission;
    const { tasks, boardCards } = this.#snapshot();
    const entries: AuditEntry[] = this.#ring
      .filter((entry) => entry.missionId === null || entry.missionId === missionId)
      .map((entry) => ({ ...entry, missionId, scope: entry.missionId === null ? 'global' : 'mission' }));
    const told = new Set(entries.map(({ taskId }) => taskId));
    const add = (at: number, entry: Omit<Happening, 'missionId'>) =>
      entries.push({ at, ...entry, missionId, scope: 'mission' });

    add(startedAt, { kind: 'mission', actor: 'maestro', message: `mission "${name}" created (${mode})` });
    if (finishedAt !== null) {
      const message = withDetail(`mission finished as "${status}"`, ' — ', summary);
      add(finishedAt, { kind: 'mission', actor: 'maestro', message });
    }
    for (const task of tasks) {
      if (task.missionId === missionId && !told.has(task.id)) add(startedAt, this.#ofTask(task));
    }
    for (const card of boardCards.filter((one) => one.missionId === missionId)) {
      for (const { at, actor, message } of card.activity) {
        const kind = message.startsWith('attached evidence') ? 'evidence' : 'card';
        add(at, { kind, actor, cardId: card.id, message: `[${card.title}] ${message}` });
      }
    }
    return entries.sort((a, b) => a.at - b.at).slice(-limit);
  }

  #findPane(paneId: string) {
    return this.#snapshot().panes.find(({ id }) => id === paneId);
  }

  #ofTask({ id: taskId, missionId, assignedPaneId: paneId, title, status, result }: Readonly<Task>): Happening {
    const actor = paneId === null ? 'maestro' : (this.#findPane(paneId)?.label ?? paneId);
    const message = withDetail(`task "${title}" is ${status}`, ' — ', result);
    return { kind: 'task', actor, missionId, taskId, paneId: paneId ?? undefined, message };
  }

  #recordPane(event: PaneEvent): void {
    if (event.type !== 'status' && event.type !== 'tool_use') return;
    const { paneId } = event;
    const { label: actor = paneId, missionId = null } = this.#findPane(paneId) ?? {};
    const message =
      event.type === 'status' ? `pane is ${event.status}` : withDetail(`tool ${event.tool}`, ': ', event.detail);
    this.#push({ kind: 'pane', actor, missionId, paneId, message });
  }

  #push(happening: Happening): void {
    const entry = { at: this.#now(), ...happening };
    const subject = subjectOf(entry);
    const last = this.#lastOfSubject.get(subject);
    const isRepeated = last?.message === entry.message;
    if (isRepeated && (idsOf(entry).some(Boolean) || entry.at - last.at < UNCORRELATED_DEDUP_MS)) return;
    this.#lastOfSubject.set(subject, entry);
    if (this.#ring.push(entry) <= RING_MAX) return;
    const oldest = this.#ring.shift()!;
    if (this.#lastOfSubject.get(subjectOf(oldest)) === oldest) this.#lastOfSubject.delete(subjectOf(oldest));
  }
}
