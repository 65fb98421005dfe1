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

/**
 * Claude Code shows its model only the names of our tools, and a request of 20,000 tokens goes by to load them. These
 * are needed in each mission: the maestro's, then those of executors.
 */
const CLAUDE_LOADS_AT_ONCE = new Set([
  'skill_list',
  'harness_detect',
  'git_worktree_create',
  'mission_plan_set',
  'mission_rename',
  'mission_task_update',
  'mission_finish',
  'board_columns_set',
  'board_card_create',
  'board_card_update',
  'board_card_move',
  'pane_create',
  'pane_send',
  'pane_wait',
  'pane_wait_any',
  'pane_answer',
  'pane_close',
  'git_diff',
  'git_merge',
  'ask_user',
  'user_notify',
  'project_memory_note',
  'context_fact_assert',
  'context_block_append',
  'agent_report',
  'board_card_attach',
]);
const LOADED_AT_ONCE = { _meta: { 'anthropic/alwaysLoad': true } };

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
  const shownTo = (client = ''): Tool[] => {
    if (/gemini/i.test(client)) {
      return tools.map((tool) => (tool.name === 'ask_user' ? { ...tool, name: GEMINI_ASK_USER } : tool));
    }
    if (!/claude/i.test(client)) return tools;
    return tools.map((tool) => (CLAUDE_LOADS_AT_ONCE.has(tool.name) ? { ...tool, ...LOADED_AT_ONCE } : tool));
  };
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: shownTo(server.getClientVersion()?.name) }));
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
