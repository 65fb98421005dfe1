import type { PaneEvent } from '@halvek/shared/domain/paneEvent';

/** So much output of one pane may be on its way to the page. More would delay the echo of keys in the others. */
const MOST_UNITS = 2_000_000;
/** The program goes on before the page has nothing left to read. */
const ENOUGH_UNITS = 500_000;
/** The window reports after each so many; in the usual case, never. */
const REPORT_UNITS = 128_000;

interface Terminals {
  pauseOutput(paneId: string): void;
  resumeOutput(paneId: string): void;
}

interface Flow {
  unreported: number;
  onItsWay: number;
  paused: boolean;
}

/**
 * Makes a program wait that prints faster than its output arrives in the page. All others go on. It does not wait for the
 * drawing: the page drops what would scroll away unseen.
 */
export class OutputBrake {
  readonly #terminals: Terminals;
  readonly #flows = new Map<string, Flow>();

  constructor(terminals: Terminals) {
    this.#terminals = terminals;
  }

  /** For each event that is sent to the window. What it returns is to be called when the window has got it. */
  sent(event: PaneEvent): (() => void) | undefined {
    if (event.type !== 'data') return undefined;
    const { paneId, chunk } = event;
    const flow = this.#flows.get(paneId) ?? { unreported: 0, onItsWay: 0, paused: false };
    this.#flows.set(paneId, flow);
    flow.unreported += chunk.length;
    if (flow.unreported < REPORT_UNITS) return undefined;
    const units = flow.unreported;
    flow.unreported = 0;
    flow.onItsWay += units;
    if (flow.onItsWay > MOST_UNITS && !flow.paused) {
      flow.paused = true;
      this.#terminals.pauseOutput(paneId);
    }
    return () => {
      flow.onItsWay -= units;
      if (flow.onItsWay === 0) this.#flows.delete(paneId);
      if (!flow.paused || flow.onItsWay > ENOUGH_UNITS) return;
      flow.paused = false;
      this.#terminals.resumeOutput(paneId);
    };
  }
}
