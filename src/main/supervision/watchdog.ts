import type { Pane } from '@halvek/shared/domain/pane';
import type { Decision } from '../maestro/render/openQuestion.ts';
import type { StateView } from '../state/index.ts';
import { activityOf, diagnoseStall, shouldMove, type Stall, type StallFacts, stallMsFromEnv } from './stall.ts';
import { SweepClock } from './sweepClock.ts';

export const DEFAULT_TICK_MS = 15_000;

export interface SupervisionOptions {
  stallMs?: number;
  tickMs?: number;
}

interface WatchdogPorts {
  snapshot(): Pick<StateView, 'missions' | 'panes'>;
  /** Those that work for the mission, without its maestro's. */
  panesOf(missionId: string): readonly Readonly<Pane>[];
  pendingPrompt: StallFacts['pendingPrompt'];
  openQuestions?(missionId: string): StallFacts['cardQuestions'];
  announce(missionId: string, text: string, level: 'warn'): void;
  notify(message: string, level: 'warn', cause: { missionId: string; paneId?: string }): void;
  now?(): number;
}

export interface StallReport extends Stall {
  missionId: string;
}

interface Watch {
  lastActivityAt: number;
  activity: string;
  /** The stall that the user knows of. */
  announced: string | null;
  /** What the maestro has asked the user. */
  decision: Decision | null;
}

/** Tells the user when a mission has stopped moving, and what it waits for: once for each stall. It changes nothing. */
export class MissionWatchdog extends SweepClock {
  readonly #ports: WatchdogPorts;
  readonly #stallMs: number;
  readonly #watches = new Map<string, Watch>();

  constructor(ports: WatchdogPorts, { stallMs = stallMsFromEnv(), tickMs = DEFAULT_TICK_MS }: SupervisionOptions = {}) {
    super(tickMs);
    this.#ports = ports;
    this.#stallMs = stallMs;
  }

  /** The mission moves. Only the user's own word settles what the maestro has asked. */
  touch(missionId: string, source: 'mcp' | 'user' | 'report' = 'mcp'): void {
    const watch = this.#watch(missionId);
    watch.lastActivityAt = this.#now();
    if (source === 'user') watch.decision = null;
  }

  askUser(missionId: string, decision: Decision): void {
    Object.assign(this.#watch(missionId), { lastActivityAt: this.#now(), decision });
  }

  /** A later run of the mission starts from nothing. */
  forget(missionId: string): void {
    this.#watches.delete(missionId);
  }

  /** The maestro's question that the user has not answered yet. */
  pendingDecision(missionId: string): Decision | null {
    return this.#watches.get(missionId)?.decision ?? null;
  }

  tick(): StallReport[] {
    const { missions, panes } = this.#ports.snapshot();
    const watched = missions.filter(shouldMove);
    const reports = watched.flatMap(({ id: missionId }) => {
      const maestros = panes.filter(
        (pane) => pane.missionId === missionId && pane.engine === 'maestro' && pane.closedAt === null,
      );
      const stall = this.#newStall(missionId, [...maestros, ...this.#ports.panesOf(missionId)]);
      return stall ? [{ missionId, ...stall }] : [];
    });
    for (const report of reports) this.#tell(report);
    const ids = new Set(watched.map(({ id }) => id));
    for (const missionId of this.#watches.keys()) if (!ids.has(missionId)) this.forget(missionId);
    return reports;
  }

  #newStall(missionId: string, openPanes: StallFacts['openPanes']): Stall | null {
    const watch = this.#watch(missionId);
    const now = this.#now();
    const activity = activityOf(openPanes);
    if (activity !== watch.activity) {
      Object.assign(watch, { activity, lastActivityAt: now });
      return null;
    }
    const idleMs = now - watch.lastActivityAt;
    if (idleMs < this.#stallMs) return null;

    const stall = diagnoseStall({
      idleMs,
      openPanes,
      pendingPrompt: this.#ports.pendingPrompt,
      question: watch.decision?.question ?? null,
      cardQuestions: this.#ports.openQuestions?.(missionId) ?? [],
    });
    const key = `${stall.kind}:${watch.lastActivityAt}`;
    if (watch.announced === key) return null;
    watch.announced = key;
    return stall;
  }

  #tell({ missionId, paneId, text }: StallReport): void {
    try {
      this.#ports.announce(missionId, text, 'warn');
      this.#ports.notify(text, 'warn', { missionId, ...(paneId && { paneId }) });
    } catch (error) {
      console.error('[watchdog] the user was not told of a stall:', error); // the other missions still count
    }
  }

  #watch(missionId: string): Watch {
    let watch = this.#watches.get(missionId);
    if (!watch) {
      watch = { lastActivityAt: this.#now(), activity: '', announced: null, decision: null };
      this.#watches.set(missionId, watch);
    }
    return watch;
  }

  #now(): number {
    return this.#ports.now?.() ?? Date.now();
  }
}
