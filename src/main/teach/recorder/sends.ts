import type { TeachStep } from '@halvek/shared/domain/teach/step';
import type { TeachAct } from './events.ts';

const TEACH_REQUEST_AFTER_MS = 2000;
/** A request can overtake the report of its click. */
const TEACH_REQUEST_BEFORE_MS = 500;
/** Toggles are often saved with a delay. */
const TEACH_TOGGLE_REQUEST_AFTER_MS = 5000;
const WRITES_KEPT = 32;

interface Write {
  at: number;
  /** By HTTP to the account's site. All others count only for toggles: pages send beacons and frames all the time. */
  any: boolean;
}

export const isAct = ({ kind }: TeachStep): boolean => kind === 'click' || kind === 'press' || kind === 'submit';

/** Corrects by what the page then did whether a step sends something. */
export class Sends {
  readonly #pendingLinks = new Set<TeachStep>();
  readonly #followedLinks = new Set<TeachStep>();
  readonly #noneClicks = new Set<TeachStep>();
  #writes: Write[] = [];

  settleAct(step: TeachStep, act: TeachAct): void {
    if (act === 'link') this.#pendingLinks.add(step);
    if (act === 'none' && step.kind === 'click') this.#noneClicks.add(step);
    for (const write of this.#writes) this.#markPosted(step, write);
  }

  /** The address has changed after this step. */
  followed(step: TeachStep): void {
    if (!this.#pendingLinks.delete(step)) return;
    this.#followedLinks.add(step);
    step.sends = false;
  }

  wrote(write: Write, steps: readonly TeachStep[]): void {
    this.#writes = [...this.#writes, write].slice(-WRITES_KEPT);
    const step = steps.findLast((one) => isAct(one) && one.at - write.at <= TEACH_REQUEST_BEFORE_MS);
    if (step && !this.#followedLinks.has(step)) this.#markPosted(step, write);
  }

  #markPosted(step: TeachStep, { at, any }: Write): void {
    const after = at - step.at;
    const reaches = this.#noneClicks.has(step)
      ? after <= TEACH_TOGGLE_REQUEST_AFTER_MS
      : any && after <= TEACH_REQUEST_AFTER_MS;
    if (!reaches || after < -TEACH_REQUEST_BEFORE_MS) return;
    this.#pendingLinks.delete(step);
    if (step.kind !== 'press' || step.key === 'Enter') step.sends = true;
  }
}
