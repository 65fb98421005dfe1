import type { McpServerSpec } from '@halvek/adapters/mcp';

interface HomeOptions {
  servers: Record<string, McpServerSpec>;
  /** Whether the user's own MCP servers are added. */
  inheritUserConfig: boolean;
  label: string;
}

interface PrivateHome {
  dir: string;
  env: Record<string, string>;
  cleanup: () => Promise<unknown>;
}

/** Cursor and Grok read their MCP servers from their home folder only, so each run gets one of its own. */
export interface PrivateHomes {
  prepareCursorHome(options: HomeOptions): Promise<PrivateHome>;
  prepareGrokHome(options: HomeOptions): Promise<PrivateHome>;
  /** Writes back what the CLI changed, and removes the folder. */
  releaseConfigDir(dir: string): Promise<unknown>;
}
