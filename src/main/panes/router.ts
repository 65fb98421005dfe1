import type { Pane } from '@halvek/shared/domain/pane';
import type { AnswerResult, Delivery, PanePid, PaneService, PendingPrompt, SendOptions, WakeGate } from './contract.ts';

interface PaneEngines {
  terminal: PaneService;
  mock: PaneService;
  maestro: PaneService;
  browser: PaneService;
  /** The assistant's; the maestro's serves when there is none. */
  halvek?: PaneService;
}

interface Dormant {
  input: unknown;
  pane: Pane;
}

/**
 * The one pane service that the application state knows: it picks the engine of each pane. After a restart, terminal
 * panes sleep until something needs their program, so that many saved panes don't all start at once.
 */
export class PaneRouter implements PaneService {
  readonly #engines: PaneEngines;
  readonly #engineOf = new Map<string, PaneService>();
  readonly #dormant = new Map<string, Dormant>();
  readonly #waking = new Map<string, Promise<boolean>>();
  readonly #creating = new Map<string, Promise<void>>();
  /** The window shows saved panes before they are brought back, and tells their sizes only once. */
  readonly #earlySizes = new Map<string, [cols: number, rows: number]>();
  #gate: WakeGate | undefined;

  constructor(engines: PaneEngines) {
    this.#engines = engines;
  }

  get #all(): PaneService[] {
    const { terminal, mock, maestro, browser, halvek } = this.#engines;
    return [terminal, mock, maestro, browser, ...(halvek ? [halvek] : [])];
  }

  #engineFor({ engine }: Pane): PaneService {
    const { terminal, mock, maestro, browser, halvek } = this.#engines;
    return { real: terminal, mock, maestro, browser, halvek: halvek ?? maestro }[engine] ?? terminal;
  }

  create(input: unknown, pane: Pane): Promise<void> {
    return this.#start(pane, (engine) => engine.create(input, pane));
  }

  async #start(pane: Pane, start: (engine: PaneService) => Promise<void>): Promise<void> {
    const engine = this.#engineFor(pane);
    this.#engineOf.set(pane.id, engine);
    const creation = start(engine);
    this.#creating.set(pane.id, creation);
    try {
      await creation;
    } finally {
      this.#creating.delete(pane.id);
    }
  }

  /** Brings back a pane of an earlier run. */
  async restore(input: unknown, pane: Pane): Promise<void> {
    if (pane.engine !== 'real') return this.create(input, pane);
    this.#dormant.set(pane.id, { input, pane });
    pane.status = 'idle';
    const size = this.#earlySizes.get(pane.id);
    this.#earlySizes.delete(pane.id);
    if (size) this.resize(pane.id, ...size);
  }

  setWakeGate(gate: WakeGate): void {
    this.#gate = gate;
  }

  /** True when the pane needs no waking, or is awake now. Callers at the same time share one attempt. */
  wake(paneId: string): Promise<boolean> {
    const dormant = this.#dormant.get(paneId);
    const inFlight = this.#waking.get(paneId);
    if (inFlight) return inFlight;
    if (!dormant) return Promise.resolve(true);
    const waking = this.#wake(paneId, dormant).finally(() => this.#waking.delete(paneId));
    this.#waking.set(paneId, waking);
    return waking;
  }

  async #wake(paneId: string, { input, pane }: Dormant): Promise<boolean> {
    try {
      if (this.#gate && !(await this.#gate(pane))) return false;
    } catch (error) {
      console.warn('[panes] the wake gate failed, so the pane wakes:', error);
    }
    if (!this.#dormant.delete(paneId)) return false; // closed meanwhile
    await this.#start(pane, (engine) => engine.restore?.(input, pane) ?? engine.create(input, pane));
    return true;
  }

  /** For keystrokes and sizes, which nobody waits for. */
  #whenAwake(paneId: string, act: (engine: PaneService) => void): void {
    const run = () => {
      const engine = this.#engineOf.get(paneId);
      if (engine) act(engine);
    };
    if (!this.#dormant.has(paneId) && !this.#waking.has(paneId)) {
      // The window can show a new pane before its program runs. Who has created it hears of a failure.
      const creation = this.#creating.get(paneId);
      return creation ? void creation.then(run, () => {}) : run();
    }
    this.wake(paneId).then(
      (awake) => awake && run(),
      (error: unknown) => console.error(`[panes] pane ${paneId} did not start:`, error),
    );
  }

  async send(paneId: string, prompt: string, options?: SendOptions): Promise<Delivery> {
    if (!(await this.wake(paneId))) return 'takenBack';
    return (await this.#engineOf.get(paneId)?.send(paneId, prompt, options)) ?? 'takenBack';
  }
  whyRefused(paneId: string): string | null {
    return this.#engineOf.get(paneId)?.whyRefused?.(paneId) ?? null;
  }
  write(paneId: string, data: string): void {
    this.#whenAwake(paneId, (engine) => engine.write(paneId, data));
  }
  async sendSecret(paneId: string, secret: string): Promise<boolean> {
    return (await this.wake(paneId)) && ((await this.#engineOf.get(paneId)?.sendSecret?.(paneId, secret)) ?? false);
  }
  async interrupt(paneId: string, mustRest?: () => boolean): Promise<boolean> {
    return (await this.#engineOf.get(paneId)?.interrupt(paneId, mustRest)) ?? false;
  }
  droppedModes(paneId: string): string {
    return this.#engineOf.get(paneId)?.droppedModes?.(paneId) ?? '';
  }
  scrollback(paneId: string): string {
    return this.#engineOf.get(paneId)?.scrollback(paneId) ?? '';
  }
  screenText(paneId: string): string | null {
    return this.#engineOf.get(paneId)?.screenText?.(paneId) ?? null;
  }
  async lastAnswer(paneId: string): Promise<string> {
    return (await this.#engineOf.get(paneId)?.lastAnswer?.(paneId)) ?? '';
  }
  resize(paneId: string, cols: number, rows: number): void {
    if (!this.#engineOf.has(paneId) && !this.#dormant.has(paneId)) this.#earlySizes.set(paneId, [cols, rows]);
    this.#whenAwake(paneId, (engine) => engine.resize?.(paneId, cols, rows));
  }
  pendingPrompt(paneId: string): PendingPrompt | null {
    return this.#engineOf.get(paneId)?.pendingPrompt?.(paneId) ?? null;
  }
  async answer(paneId: string, choice: number | null, text: string | null): Promise<AnswerResult> {
    if (!(await this.wake(paneId))) return 'refused';
    return (await this.#engineOf.get(paneId)?.answer?.(paneId, choice, text)) ?? 'refused';
  }
  async whenReady(paneId: string): Promise<void> {
    if (await this.wake(paneId)) await this.#engineOf.get(paneId)?.whenReady?.(paneId);
  }

  async holdsText(paneId: string): Promise<boolean> {
    return (await this.#engineOf.get(paneId)?.holdsText?.(paneId)) ?? false;
  }

  async close(paneId: string): Promise<void> {
    this.#dormant.delete(paneId);
    // A program that is starting would belong to nobody if its pane were closed first.
    await Promise.allSettled([this.#waking.get(paneId), this.#creating.get(paneId)]);
    await this.#engineOf.get(paneId)?.close(paneId);
    this.#engineOf.delete(paneId);
  }

  async closeAll(): Promise<void> {
    this.#dormant.clear();
    await Promise.allSettled([...this.#waking.values(), ...this.#creating.values()]);
    await Promise.all(this.#all.map((engine) => engine.closeAll()));
    this.#engineOf.clear();
  }

  panePids(): PanePid[] {
    return this.#all.flatMap((engine) => engine.panePids());
  }
}
