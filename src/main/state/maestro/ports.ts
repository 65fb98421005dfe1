/** What a maestro is run with. */
import type { McpServerSpec } from '@halvek/adapters/mcp';
import type { Attachment } from '@halvek/shared/domain/attachment';
import type { FigmaSource, SupabaseConnection, VercelConnection } from '@halvek/shared/domain/integrations';
import type { PaneStatus } from '@halvek/shared/domain/pane';
import type { FigmaPromptEntry, SupabasePromptEntry, VercelPromptEntry } from '../../cli/integrationServers.ts';

/** The relay through which agent programs reach our tools. */
export interface BridgePort {
  serverCommand(missionId: string): string[];
  serverEnv(): Record<string, string>;
}

/** The panes that echo what the maestros print. */
export interface MaestroPanesPort {
  push(missionId: string, chunk: string): void;
  setStatus(missionId: string, status: PaneStatus): void;
  /** Takes what the user types into such a pane. */
  attachMaestroSender(sender: (missionId: string, text: string) => boolean): void;
}

export type MaestroSay = (missionId: string, line: string) => void;
/** Hears what a maestro was told by the user. */
export type UserSay = (missionId: string, text: string, attachments: readonly Attachment[]) => void;

/** The tool servers of the services that a project is connected to, and what the maestro's prompt tells of them. */
export interface IntegrationMcpPort {
  resolveFigmaMcp(sources: FigmaSource[]): IntegrationMcp<FigmaPromptEntry>;
  resolveSupabaseMcp(connections: SupabaseConnection[]): IntegrationMcp<SupabasePromptEntry>;
  resolveVercelMcp(connections: VercelConnection[]): IntegrationMcp<VercelPromptEntry>;
}

export interface IntegrationMcp<Entry> {
  servers: Record<string, McpServerSpec>;
  prompt: Entry[];
}
