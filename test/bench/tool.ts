import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { z } from 'zod';
import { McpBridge } from '../../src/main/mcp/bridge.ts';
import { defineTool } from '../../src/main/mcp/tool.ts';
import { compareCalls, type Comparison } from './compare.ts';

const board = {
  columns: ['Backlog', 'In development', 'Done'],
  cards: Array.from({ length: 20 }, (_, n) => `Card ${n}`),
};

/** The same tool, served by the protocol's own library. */
const server = `
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { z } from 'zod';
const server = new McpServer({ name: 'bare', version: '1' });
server.registerTool('board', { inputSchema: { missionId: z.string() } }, () => ({
  content: [{ type: 'text', text: ${JSON.stringify(JSON.stringify({ ok: true, ...board }))} }],
}));
await server.connect(new StdioServerTransport());`;

const connect = async (command: string, args: string[], env: Record<string, string> = {}) => {
  const client = new Client({ name: 'bench', version: '1' });
  await client.connect(new StdioClientTransport({ command, args, env }));
  return client;
};

/** An agent's tool call, through the relay and the app's socket; against a server that answers from its own process. */
export const tool = async (): Promise<Comparison> => {
  const tools = [
    defineTool({
      name: 'board',
      title: 'Board',
      description: 'Shows the board.',
      input: z.object({ missionId: z.string() }),
      handler: () => ({ ok: true, ...board }),
    }),
  ];
  const state = {
    noteMissionActivity: () => {},
    announceVoice: () => {},
    get: () => ({ settings: { maestroVoiceEnabled: false } }),
  };
  const bridge = new McpBridge(state as never, { tools: () => tools });
  await bridge.start();
  const [command, ...args] = bridge.serverCommand('m');
  const ours = await connect(command!, args, bridge.serverEnv());
  const bare = await connect(process.execPath, ['--input-type=module', '--eval', server]);
  const call = { name: 'board', arguments: { missionId: 'm' } };
  const result = await compareCalls(
    () => ours.callTool(call),
    () => bare.callTool(call),
  );
  await Promise.all([ours.close(), bare.close()]);
  await bridge.stop();
  return result;
};
