/**
 * What the tools ask of other services. Each may be absent: its tools then say so, or do without. A function is asked at
 * each use, as the service behind it may come later.
 */
import type { BrowserPilot } from '../../browser/pilot/contract.ts';
import type { BrowserPaneService } from '../../browser/service.ts';
import type { PaneDecisions, Recorder, ReportJudge } from '../../decisions/contract.ts';
import type { MemoryGovernor } from '../../machineMemory/governor.ts';
import type { ContextEngineForTools } from '../tools/contextPorts.ts';
import type { DesktopControl } from '../tools/desktop.ts';
import type { BotImageHost, ImageGenerator } from '../tools/images.ts';
import type { SkillInstalls, SkillReader } from '../tools/skillPorts.ts';

export interface ToolServices {
  /** The one of the start: whether its tools exist does not change while the app runs. */
  contextEngine?: ContextEngineForTools | null;
  memoryGovernor?: () => Pick<MemoryGovernor, 'admit' | 'host' | 'snapshot'> | null;
  decisions?: () => PaneDecisions | null;
  decisionLog?: Recorder;
  reportJudge?: () => ReportJudge | null;
  browserPanes?: () => Pick<BrowserPaneService, 'find'> | null;
  /** null without a decision service; else what loads the pilot. */
  browserPilot?: () => (() => Promise<BrowserPilot>) | null;
  desktop?: () => Promise<DesktopControl | null> | DesktopControl | null;
  images?: () => ImageGenerator | null;
  botImages?: () => BotImageHost | null;
  evolution?: () => AgentEvolution | null;
  /** What a briefing says about making images; undefined when the task needs none. It never fails. */
  imagesSection?: (task: { title: string; description: string }) => Promise<string | undefined>;
  runningServices?: () => RunningServices | null;
  halvek?: () => AppCommands | null;
  skills?: SkillReader;
  skillInstaller?: SkillInstalls;
}

type MaybePromise<T> = T | Promise<T>;

export interface AgentEvolution {
  /** What the pane's agent has learned, to go before its first prompt. */
  overlayForPane(paneId: string): MaybePromise<{
    text: string | null;
    /** The text replaces what the catalogue says of the agent's role. */
    hasRole?: boolean;
    commit(): unknown;
  } | null>;
}

interface RunningServices {
  /** Replaces those that the mission has declared. Fails for an address that is not one of the web. */
  setDeclared(
    missionId: string,
    services: { label: string; url: string; kind?: 'web' | 'api' | 'docs' | 'unknown' | undefined }[],
  ): unknown;
}

interface AppCommands {
  /** Has the UI carry them out, and waits for its answer. */
  executeCommands(commands: unknown[]): Promise<object>;
}
