/** A maestro for tests that runs no program. The test prints for it and ends it. */
import type { PaneStatus } from '@halvek/shared/domain/pane';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type {
  Maestro,
  MaestroConfigureOptions,
  MaestroDetection,
  MaestroExit,
  MaestroHandle,
  MaestroStartOptions,
  RenderedOutput,
} from '../../maestro/contract.ts';
import type { AppStateOptions } from '../index.ts';
import { aWorkspace, testState } from '../testing.ts';

class FakeRun implements MaestroHandle {
  readonly options: MaestroStartOptions;
  readonly received: string[] = [];
  /** What a test lets wait. */
  readonly unheard: string[] = [];
  isStopped = false;
  isInputEnded = false;
  /** A test sets it where the turn has ended. */
  rests = false;
  readonly done: Promise<MaestroExit>;
  #end!: (exit: MaestroExit) => void;

  constructor(options: MaestroStartOptions) {
    this.options = options;
    this.done = new Promise((resolve) => (this.#end = resolve));
  }

  send(text: string): boolean {
    this.received.push(text);
    return true;
  }
  hasUnheard(): boolean {
    return this.unheard.length > 0;
  }
  takeUnheard(): string[] {
    return this.unheard.splice(0);
  }
  isResting(): boolean {
    return this.rests;
  }
  heed(): void {
    const news = this.rests && this.options.keepAlive.news();
    if (news) this.received.push(news);
  }
  endInput(): void {
    this.isInputEnded = true;
  }
  stop(): void {
    this.isStopped = true;
  }
  /** Answers when the state has heard of it. */
  async exit(code: number, isKilled = code > 128): Promise<void> {
    this.#end({ code, isKilled, output: '' });
    await new Promise(setImmediate);
  }
}

class FakeMaestro implements Maestro {
  readonly id = 'claude-code';
  readonly runs: FakeRun[] = [];
  readonly configured: MaestroConfigureOptions[] = [];
  detection: MaestroDetection = { installed: true, ready: true };
  /** What the next start waits for. */
  gate: Promise<unknown> | undefined;

  get run(): FakeRun {
    const run = this.runs.at(-1);
    if (!run) throw new Error('no run');
    return run;
  }

  async detect(): Promise<MaestroDetection> {
    return this.detection;
  }
  async configure(options: MaestroConfigureOptions) {
    this.configured.push(options);
    return { configDir: '' };
  }
  async start(options: MaestroStartOptions): Promise<FakeRun> {
    const { gate } = this;
    this.gate = undefined;
    await gate;
    const run = new FakeRun(options);
    this.runs.push(run);
    return run;
  }
  capabilities() {
    return { memory: false, skills: false, gateway: false, multiModel: false };
  }
  createRenderer() {
    return { render: (chunk: string): RenderedOutput => JSON.parse(chunk) };
  }
}

/** A state whose missions are led by a fake maestro. */
export const maestroState = (fields: Partial<AppSnapshot> = {}, options: Partial<AppStateOptions> = {}) => {
  const test = testState({ workspaces: [aWorkspace()], ...fields }, options);
  const { state } = test;
  const maestro = new FakeMaestro();
  const echo = { text: '', statuses: [] as PaneStatus[], type: (_missionId: string, _text: string) => false };
  // Which programs this machine has must not matter.
  state.models.refreshClis = async () => [];
  state.attachOrchestration(
    new Map([[maestro.id, maestro]]),
    { serverCommand: (missionId) => ['relay', missionId], serverEnv: () => ({}) },
    {
      push: (_missionId, chunk) => void (echo.text += chunk),
      setStatus: (_missionId, status) => void echo.statuses.push(status),
      attachMaestroSender: (sender) => void (echo.type = sender),
    },
    'en',
  );
  return { ...test, maestro, echo };
};
