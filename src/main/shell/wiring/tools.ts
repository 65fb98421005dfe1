import path from 'node:path';
import { McpBridge } from '../../mcp/bridge.ts';
import type { ToolDefinition } from '../../mcp/tool.ts';
import type { AppState } from '../../state/index.ts';

/** The socket by which agents reach the tools. `tools` is asked once, when it is started. */
export const wireTools = (state: AppState, root: string, tools: () => ToolDefinition[]): McpBridge =>
  new McpBridge(
    {
      get: () => state.get(),
      announceVoice: (missionId, text, level) => state.announceVoice(missionId, text, level),
      noteMissionActivity: (caller) => state.inbox.noteMissionActivity(caller),
    },
    {
      tools: () =>
        tools().map((tool) => ({
          ...tool,
          handler: (args, context) => state.durably(() => tool.handler(args, context)),
        })),
      relay: path.join(root, 'dist/mcp-relay/main.js'),
    },
  );
