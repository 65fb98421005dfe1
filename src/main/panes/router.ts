import type { Pane } from '@halvek/shared/domain/pane';
import type {
  AnswerResult,
  Delivery,
  PanePid,
  PaneService,
  PendingPrompt,
  RunningPane,
  SendOptions,
  WakeGate,
} from './contract.ts';

interface PaneEngines {
  terminal: PaneService;
  mock: PaneService;
  maestro: PaneService;
  browser: PaneService;
  /** The assistant's; the maestro's serves when there is none. */
  halvek?: PaneService;
}

/**
 * All panes by id, whatever runs them. An id that is not known is never an error: the answer is then the same as that of a
 * pane which can't do what is asked. After a restart, terminal panes sleep until something needs their program, so that
 * many saved panes don't all start at once.
 */
export class PaneRouter {
  readonly #engines: PaneEngines;
  readonly #running = new Map<string, RunningPane>();
  readonly #dormant = new Map<string, Pane>();
  /** Each ends with the pane, or with none when it may not wake now. */
  readonly #starting = new Map<string, Promise<RunningPane | undefined>>();
  /** The window shows saved panes before they are brought back, and tells their sizes only once. */
  readonly #earlySizes = new Map<string, [cols: number, rows: number]>();
  #gate: WakeGate | undefined;

  constructor(engines: PaneEngines) {
    this.#engines = engines;
  }

  #engineFor({ engine }: Pane): PaneService {
    const { terminal, mock, maestro, browser, halvek } = this.#engines;
    return { real: terminal, mock, maestro, browser, halvek: halvek ?? maestro }[engine] ?? terminal;
  }

  async create(pane: Pane): Promise<void> {
    await this.#share(pane, this.#start(pane));
  }

  /** Brings back a pane of an earlier run. */
  async restore(pane: Pane): Promise<void> {
    if (pane.engine !== 'real') return this.create(pane);
    this.#dormant.set(pane.id, pane);
    pane.status = 'idle';
    const size = this.#earlySizes.get(pane.id);
    this.#earlySizes.delete(pane.id);
    if (size) this.resize(pane.id, ...size);
  }

  /** Asked before a sleeping pane starts its program. */
  setWakeGate(gate: WakeGate): void {
    this.#gate = gate;
  }

  async #start(pane: Pane): Promise<RunningPane> {
    const running = await this.#engineFor(pane).create(pane);
    this.#running.set(pane.id, running);
    return running;
  }

  async #wake(pane: Pane): Promise<RunningPane | undefined> {
    try {
      if (this.#gate && !(await this.#gate(pane))) return undefined;
    } catch (error) {
      console.warn('[panes] the wake gate failed, so the pane wakes:', error);
    }
    if (!this.#dormant.delete(pane.id)) return undefined; // closed meanwhile
    try {
      return await this.#start(pane);
    } catch (error) {
      const failed = this.#engineFor(pane).showFailure?.(pane, error as Error);
      if (failed) this.#running.set(pane.id, failed);
      throw error;
    }
  }

  /** Whoever needs the pane meanwhile waits for the same start. */
  #share({ id }: Pane, start: Promise<RunningPane | undefined>): Promise<RunningPane | undefined> {
    const starting = start.finally(() => this.#starting.delete(id));
    this.#starting.set(id, starting);
    return starting;
  }

  /** The pane with its program, which is started if it sleeps and may wake. */
  #awake(paneId: string): Promise<RunningPane | undefined> {
    const starting = this.#starting.get(paneId);
    if (starting) return starting;
    const dormant = this.#dormant.get(paneId);
    return dormant ? this.#share(dormant, this.#wake(dormant)) : Promise.resolve(this.#running.get(paneId));
  }

  /** For keystrokes and sizes, which nobody waits for. */
  #whenAwake(paneId: string, act: (pane: RunningPane) => void): void {
    const running = this.#running.get(paneId);
    if (running) return act(running);
    this.#awake(paneId).then(
      (pane) => pane && act(pane),
      (error: unknown) => console.error(`[panes] pane ${paneId} did not start:`, error),
    );
  }

  async send(paneId: string, prompt: string, options?: SendOptions): Promise<Delivery> {
    return (await (await this.#awake(paneId))?.send?.(prompt, options)) ?? 'takenBack';
  }
  whyRefused(paneId: string): string | null {
    return this.#running.get(paneId)?.whyRefused ?? null;
  }
  whyNotSent(paneId: string): string | undefined {
    return this.#running.get(paneId)?.whyNotSent;
  }
  write(paneId: string, data: string): void {
    this.#whenAwake(paneId, (pane) => pane.write?.(data));
  }
  pendingPrompt(paneId: string): PendingPrompt | null {
    return this.#running.get(paneId)?.pending ?? null;
  }
  async answer(paneId: string, choice: number | null, text: string | null): Promise<AnswerResult> {
    return (await (await this.#awake(paneId))?.answer?.(choice, text)) ?? 'refused';
  }
  async sendSecret(paneId: string, secret: string): Promise<boolean> {
    return (await this.#awake(paneId))?.sendSecret?.(secret) ?? false;
  }
  async interrupt(paneId: string, mustRest?: () => boolean): Promise<boolean> {
    // What was sent to a pane while it starts must not begin either. One that sleeps need not wake for this.
    const pane = this.#starting.has(paneId) ? await this.#awake(paneId) : this.#running.get(paneId);
    return (await pane?.interrupt?.(mustRest)) ?? false;
  }
  async holdsText(paneId: string): Promise<boolean> {
    return (await this.#running.get(paneId)?.holdsText?.()) ?? false;
  }
  scrollback(paneId: string): string {
    return this.#running.get(paneId)?.scrollback ?? '';
  }
  droppedModes(paneId: string): string {
    return this.#running.get(paneId)?.droppedModes ?? '';
  }
  screenText(paneId: string): string | null {
    return this.#running.get(paneId)?.screenText ?? null;
  }
  async lastAnswer(paneId: string): Promise<string> {
    return (await this.#running.get(paneId)?.lastAnswer?.()) ?? '';
  }
  resize(paneId: string, cols: number, rows: number): void {
    const isKnown = [this.#running, this.#starting, this.#dormant].some((panes) => panes.has(paneId));
    if (!isKnown) this.#earlySizes.set(paneId, [cols, rows]);
    this.#whenAwake(paneId, (pane) => pane.resize?.(cols, rows));
  }
  async whenReady(paneId: string): Promise<void> {
    const pane = await this.#awake(paneId);
    await pane?.ready;
  }
  pauseOutput(paneId: string): void {
    this.#running.get(paneId)?.pause?.();
  }
  resumeOutput(paneId: string): void {
    this.#running.get(paneId)?.resume?.();
  }
  /** The root process of every pane that has one. */
  panePids(): PanePid[] {
    return [...this.#running].flatMap(([paneId, { pid }]) => (pid ? [{ paneId, pid }] : []));
  }

  async #end(paneId: string, withApp: boolean): Promise<void> {
    const running = this.#running.get(paneId);
    this.#running.delete(paneId);
    await running?.close?.(withApp);
  }

  async close(paneId: string): Promise<void> {
    this.#dormant.delete(paneId);
    // A program that is starting would belong to nobody if its pane were closed first.
    await this.#starting.get(paneId)?.catch(() => {});
    await this.#end(paneId, false);
  }

  async closeAll(): Promise<void> {
    this.#dormant.clear();
    await Promise.allSettled(this.#starting.values());
    await Promise.all([...this.#running.keys()].map((paneId) => this.#end(paneId, true)));
  }
}
