import type { AdapterId, Effort } from '@halvek/shared/domain/adapter';
import { modelsForAdapter } from '@halvek/shared/domain/modelCatalog';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { McpServerSpec } from './mcp.ts';
import { SPECS, type EffortSupport } from './specs.ts';

/** What a pane wants of its program. Every adapter reads what its CLI can take and ignores the rest. */
export interface AgentCommandOptions {
  model?: string;
  effort?: Effort;
  cwd?: string;
  /** An existing session of the CLI to continue; wins over `sessionId`. */
  resumeSessionId?: string;
  /** The id to give a new session. */
  sessionId?: string;
  bypassPermissions?: boolean;
  /** An MCP configuration file written for this pane. */
  mcpConfigPath?: string;
  /** The pane's MCP servers, given on the command line. */
  mcpServers?: Readonly<Record<string, McpServerSpec>>;
  /** Servers whose tools are approved in advance. */
  mcpAllowServers?: readonly string[];
  /** The environment of a private home folder, or the secrets of `mcpServers`. */
  mcpEnv?: Readonly<Record<string, string>>;
  /** The three below are for our own agent CLI: its program, its login file and the file it reports to. */
  binPath?: string;
  authFilePath?: string;
  evuEventsPath?: string;
}

export interface AgentCommand {
  /** A path, or a name to be found on the PATH. */
  bin: string;
  args: string[];
  /** Laid over the inherited environment. */
  env: Record<string, string>;
  /** Removed after `env` is laid over it. */
  unsetEnv?: readonly string[];
}

/** One agent program: how it is started in a pane, and what it offers. */
export interface AgentAdapter {
  readonly id: AdapterId;
  readonly displayName: string;
  readonly accent: string;
  readonly effortSupport: EffortSupport;
  detect(): Promise<{ installed: boolean; version?: string; loggedIn?: boolean }>;
  buildCommand(options: AgentCommandOptions): AgentCommand;
  parseChunk(paneId: string, chunk: string): PaneEvent[];
  listModels(): string[];
}

/** Makes the CLIs draw in full colour inside a pane. */
export const COLOUR_ENV = { TERM: 'xterm-256color', COLORTERM: 'truecolor', FORCE_COLOR: '3' };

export abstract class CliAdapter implements AgentAdapter {
  abstract readonly id: AdapterId;
  abstract buildCommand(options: AgentCommandOptions): AgentCommand;

  get displayName(): string {
    return SPECS[this.id].displayName;
  }
  get accent(): string {
    return SPECS[this.id].accent;
  }
  get effortSupport(): EffortSupport {
    return SPECS[this.id].effortSupport;
  }

  /** Whether the program is there is found out by the detection of installed CLIs, not here. */
  async detect(): Promise<{ installed: boolean; version?: string; loggedIn?: boolean }> {
    return { installed: true };
  }

  /** Status, tokens and costs come from the files that the CLIs write, so the output passes unread. */
  parseChunk(paneId: string, chunk: string): PaneEvent[] {
    return [{ type: 'data', paneId, chunk }];
  }

  listModels(): string[] {
    return modelsForAdapter(this.id).map((model) => model.id);
  }
}
