import { type Mission, MISSION_ENDED, type MissionUsageWindow } from '@halvek/shared/domain/mission';
import type { ProviderSubscriptionUsage } from '@halvek/shared/domain/subscriptionUsage';
import type { StateView } from '../state/index.ts';
import { accumulateMissionUsage } from './missionUsage.ts';
import { SweepClock } from './sweepClock.ts';

export const TICK_MS = 60_000;
/** Costs change many times a second. */
export const MIN_SAMPLE_GAP_MS = 5000;

interface UsageSamplerPorts {
  snapshot(): Pick<StateView, 'missions'>;
  readSubscriptionUsage(): Promise<readonly ProviderSubscriptionUsage[]>;
  onSample(missionId: string, missionUsage: MissionUsageWindow[]): void;
  now?(): number;
}

/** Follows what running missions use of the subscriptions, and once more when they end. */
export class MissionUsageSampler extends SweepClock {
  readonly #ports: UsageSamplerPorts;
  /** The missions that this process has seen running. The figures of others are final. */
  readonly #tracked = new Set<string>();
  readonly #sampledAt = new Map<string, number>();
  readonly #underWay = new Set<string>();

  constructor(ports: UsageSamplerPorts) {
    super(TICK_MS);
    this.#ports = ports;
  }

  async tick(): Promise<void> {
    for (const mission of this.#ports.snapshot().missions) await this.sampleMission(mission);
  }

  /** Cheap enough for every change of a cost: it looks itself whether there is anything to do. */
  async sampleMission(mission: Readonly<Mission>): Promise<void> {
    const { id, status } = mission;
    const isLast = MISSION_ENDED.includes(status) && this.#tracked.has(id);
    if ((status !== 'running' && !isLast) || this.#underWay.has(id)) return;
    if (!isLast && this.#now() - (this.#sampledAt.get(id) ?? -Infinity) < MIN_SAMPLE_GAP_MS) return;

    this.#underWay.add(id);
    this.#tracked.add(id);
    try {
      const readings = await this.#ports.readSubscriptionUsage();
      const now = this.#now();
      this.#sampledAt.set(id, now);
      const usage = accumulateMissionUsage(mission.missionUsage, readings, now);
      if (usage !== mission.missionUsage) this.#ports.onSample(id, usage);
    } catch (error) {
      console.error(`[usage] mission ${id} was not sampled:`, error);
    } finally {
      this.#underWay.delete(id);
      if (isLast) {
        this.#tracked.delete(id);
        this.#sampledAt.delete(id);
      }
    }
  }

  #now(): number {
    return this.#ports.now?.() ?? Date.now();
  }
}
