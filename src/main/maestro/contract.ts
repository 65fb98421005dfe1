import type { McpServerSpec } from '@halvek/adapters/mcp';
import type { AdapterId, Effort } from '@halvek/shared/domain/adapter';
import type { MaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { Mission } from '@halvek/shared/domain/mission';
import type { Squad } from '@halvek/shared/domain/squad';
import type { Tokens } from '../cli/headless/events.ts';
import type { FigmaPromptEntry, SupabasePromptEntry, VercelPromptEntry } from '../cli/integrationServers.ts';

/**
 * An agent CLI that can lead a mission. One instance serves all missions at the same time, so it keeps nothing of a
 * run: `configure` returns the run's configuration, and `start` gets it back.
 */
export interface Maestro<Config extends MaestroConfig = MaestroConfig> {
  readonly id: MaestroBackend;
  /** Never rejects. `env` holds credentials that count as configured. */
  detect(env?: Readonly<Record<string, string>>): Promise<MaestroDetection>;
  configure(options: MaestroConfigureOptions): Promise<Config>;
  /** Answers once the process is spawned. One that can't be started shows in `done` with code -1. */
  start(options: MaestroStartOptions, config: Config): Promise<MaestroHandle>;
  capabilities(): MaestroCapabilities;
  /** A fresh one for each run: it remembers the unfinished line. */
  createRenderer(): MaestroRenderer;
}

export type MaestroRegistry = ReadonlyMap<MaestroBackend, Maestro>;

export interface MaestroDetection {
  installed: boolean;
  version?: string;
  ready: boolean;
  /** A sentence for the user; there whenever `ready` is false. */
  reason?: string;
}

export interface MaestroConfigureOptions {
  /** Starts the relay to our tools for this mission: the program, then its arguments. */
  mcpServerCmd: string[];
  mcpServerEnv: Record<string, string>;
  workspace: string;
  /** Where the app keeps the files that the brief and messages name. */
  fileStores?: readonly string[];
  squad: Squad | null;
  mission: Pick<Mission, 'modelPool' | 'agentModels'>;
  locale: string;
  env: Record<string, string>;
  /** null: the CLI's own default. Absent: the squad's, when it belongs to this CLI. */
  model?: string | null;
  effort: Effort | null;
  extraMcpServers: Record<string, McpServerSpec>;
  figma: FigmaPromptEntry[] | null;
  supabase: SupabasePromptEntry[] | null;
  vercel: VercelPromptEntry[] | null;
  /** Whether the run gets the context engine's tools. */
  contextEngine: boolean;
  /** Whether the app chooses the program and model of panes. */
  decisionEngine?: boolean;
  /** Whether agents are improved by what they did, and the run gets the tools for it. */
  agentEvolution?: boolean;
  defaultAdapter: AdapterId | null;
}

export interface MaestroConfig {
  /** Private to the run and removed after it. */
  configDir: string;
}

export interface MaestroStartOptions {
  missionId: string;
  brief: string;
  maxUsd: number | null;
  e2e: boolean;
  scheduled: boolean;
  /** False for the mission's first launch only. */
  resuming: boolean;
  /** The brief for a later turn that knows nothing of those before it. `next` follows it, and is not told twice. */
  briefAnew: (next: string) => string;
  keepAlive: MaestroKeepAlive;
  /** Every piece of output, in order, and the lines that we add to it ourselves. */
  onOutput: (chunk: string) => void;
}

/** Asked when a turn has ended: whether the maestro is to go on. */
export interface MaestroKeepAlive {
  turnEnded(): MaestroTurnState;
  /** What has happened that the maestro has not heard of, as its next prompt. Each thing is told once. */
  news(): string | null;
  /** It does nothing until the next message. */
  rests(): void;
  /** By itself, after such a rest. */
  goesOn(): void;
  /** Tells the user that the maestro has stopped advancing, and why when its CLI says so, as of an empty balance. */
  stalled(reason: string): void;
}

export interface MaestroTurnState {
  /** The mission waits for an answer of the user. */
  awaitingUser: boolean;
  livePanes: boolean;
  openWork: boolean;
}

export interface MaestroHandle {
  /** A user message during the mission. False: it can't take it any more. Never throws. */
  send(text: string): boolean;
  /** Whether a message waits that the running turn has not heard. */
  hasUnheard(): boolean;
  /** Hands those messages over: they are given once. Also after the end, for the maestro that follows. */
  takeUnheard(): string[];
  /** Whether it does nothing until it is told something. */
  isResting(): boolean;
  /** Something has happened: a maestro that rests goes on when it is news to it. */
  heed(): void;
  /** No further message will come: the CLI may end after its turn. */
  endInput(): void;
  stop(): void;
  /** Settles once, when the run is over. */
  readonly done: Promise<MaestroExit>;
}

export interface MaestroExit {
  /** 128 plus the signal's number when a signal ended it; -1 when it didn't start. */
  code: number;
  /** A signal has ended it, and not the CLI itself. */
  isKilled?: boolean | undefined;
  output: string;
}

export interface MaestroCapabilities {
  memory: boolean;
  skills: boolean;
  gateway: boolean;
  multiModel: boolean;
}

/** Used, and shown, where the squad names none. */
export const MAESTRO_DEFAULT_EFFORT = 'high';

export const NO_CAPABILITIES: MaestroCapabilities = { memory: false, skills: false, gateway: false, multiModel: false };

export interface MaestroUsage extends Tokens {
  /** The model that the CLI says it runs, which sets the price. */
  model?: string;
  /** Asked for at the vendor's faster tier, which costs more. */
  isFast?: boolean;
  /** More output of requests that are booked already: no request itself. */
  isRest?: true;
  /** US dollars by which the CLI's own account of the cost differs from what its requests were booked with. */
  correction?: number;
}

export interface RenderedOutput {
  /** For the terminal; may be empty. */
  text: string;
  usage: MaestroUsage | null;
  /** Prose for the mission's chat. */
  say?: string[];
}

export interface MaestroRenderer {
  render(chunk: string): RenderedOutput;
}
