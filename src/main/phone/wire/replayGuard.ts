import { z } from 'zod';
import { RemoteEpochMs, text } from './fields.ts';
import { REMOTE_LIMITS } from './limits.ts';

const {
  envelopeMaxClockSkewMs: SKEW_MS,
  replaySessionRetentionMs: RETENTION_MS,
  replayMaxSessionsPerPeer: MAX_SESSIONS,
} = REMOTE_LIMITS;

const Session = z.object({ sid: text(64), lastSeq: z.int().min(1), touchedAt: RemoteEpochMs });
type Session = z.infer<typeof Session>;

const RemoteReplayGuardState = z.object({
  v: z.literal(1),
  tsFloor: RemoteEpochMs.nullable(),
  sessions: z.array(Session).max(4096),
});
export type RemoteReplayGuardState = z.infer<typeof RemoteReplayGuardState>;

/** Lets each envelope of one phone through once, whatever the relay repeats. */
export class RemoteReplayGuard {
  /** The guard's stored state was lost. So it refuses all that could have been sealed before, which takes five minutes. */
  restoredCold = false;
  readonly #now: () => number;
  readonly #sessions = new Map<string, Session>();
  /** What was sealed at or before this time is refused. */
  #floor: number | null = null;

  constructor(now = () => Date.now()) {
    this.#now = now;
  }

  static restore(stored: unknown, now = () => Date.now()): RemoteReplayGuard {
    const guard = new RemoteReplayGuard(now);
    const { data: state } = RemoteReplayGuardState.safeParse(stored);
    guard.restoredCold = !state;
    guard.#floor = state ? state.tsFloor : now() + SKEW_MS;
    const live = (state?.sessions ?? [])
      .filter(({ touchedAt }) => now() - touchedAt <= RETENTION_MS)
      .sort((a, b) => b.touchedAt - a.touchedAt);
    for (const session of live.slice(0, MAX_SESSIONS)) {
      if (session.lastSeq > (guard.#sessions.get(session.sid)?.lastSeq ?? 0)) guard.#sessions.set(session.sid, session);
    }
    const dropped = live[MAX_SESSIONS];
    if (dropped) guard.#floor = Math.max(guard.#floor ?? 0, dropped.touchedAt + SKEW_MS);
    return guard;
  }

  /** Remembers the envelope only when it accepts it. */
  check({ sid, seq, ts }: { sid: string; seq: number; ts: number }): 'ok' | 'stale' | 'replay' | 'overflow' {
    const now = this.#now();
    if (Math.abs(ts - now) > SKEW_MS || (this.#floor !== null && ts <= this.#floor)) return 'stale';
    this.#prune(now);
    const known = this.#sessions.get(sid);
    if (known && seq <= known.lastSeq) return 'replay';
    if (!known && this.#sessions.size >= MAX_SESSIONS) return 'overflow';
    this.#sessions.set(sid, { sid, lastSeq: seq, touchedAt: now });
    return 'ok';
  }

  serialize(): RemoteReplayGuardState {
    this.#prune(this.#now());
    return { v: 1, tsFloor: this.#floor, sessions: [...this.#sessions.values()] };
  }

  #prune(now: number): void {
    for (const { sid, touchedAt } of this.#sessions.values()) {
      if (now - touchedAt > RETENTION_MS) this.#sessions.delete(sid);
    }
    if (this.#floor !== null && now - this.#floor > SKEW_MS) this.#floor = null;
  }
}
