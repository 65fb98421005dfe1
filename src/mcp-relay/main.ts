/**
 * The program that an agent starts to reach the app's tools: it lists and forwards them, and has none of its own.
 * Standard output belongs to the tool protocol alone.
 */
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { CallToolRequestSchema, ListToolsRequestSchema, type Tool } from '@modelcontextprotocol/sdk/types.js';
import type { ListedTool } from '@halvek/shared/relayProtocol';
import { parseArguments } from './arguments.ts';
import { BridgeClient } from './bridgeClient.ts';
import { toolResultContent } from './resultContent.ts';

const { socket, token, identity } = parseArguments(process.argv.slice(2));
if (socket === undefined || token === undefined) {
  process.stderr.write('uso: mcp --socket <caminho> --token <token>\n');
  process.exit(2);
}

const bridge = new BridgeClient({ socket, identity: { token, ...identity }, onGiveUp: () => process.exit(0) });

/** The agent owns the relay: when it is gone, so are we. */
const end = (): void => {
  bridge.close();
  process.exit(0);
};

/** Without a terminal, Gemini CLI removes every tool named "ask_user": its own, and ours with it. */
const GEMINI_ASK_USER = 'evu_ask_user';

const textOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

try {
  await bridge.connect();
  process.stdin.on('end', end);
  process.stdout.on('error', end);

  const listed = (await bridge.call('listTools')) as ListedTool[];
  const tools = listed.map(({ name, title, description, inputSchema }): Tool => {
    return { name, description: `${title}. ${description}`, inputSchema: inputSchema as Tool['inputSchema'] };
  });

  const server = new Server({ name: 'evu', version: '0.1.0' }, { capabilities: { tools: {} } });
  const isGemini = () => /gemini/i.test(server.getClientVersion()?.name ?? '');
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: isGemini()
      ? tools.map((tool) => (tool.name === 'ask_user' ? { ...tool, name: GEMINI_ASK_USER } : tool))
      : tools,
  }));
  server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    try {
      const name = params.name === GEMINI_ASK_USER ? 'ask_user' : params.name;
      const call = { name, arguments: params.arguments ?? {} };
      return { content: toolResultContent(await bridge.call('callTool', call, signal)) };
    } catch (error) {
      const text = JSON.stringify({ ok: false, message: textOf(error) });
      return { content: [{ type: 'text', text }], isError: true };
    }
  });
  await server.connect(new StdioServerTransport());
} catch (error) {
  process.stderr.write(`mcp server falhou: ${textOf(error)}\n`);
  process.exit(1);
}
