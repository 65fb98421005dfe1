/** Stands in for `npx -y @supabase/mcp-server-supabase`, by which an agent reaches Supabase; its one tool asks `providers.ts`. */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';

const { EVU_VENDOR_API, SUPABASE_ACCESS_TOKEN } = process.env;
const server = new McpServer({ name: 'supabase', version: '1' });
server.registerTool('list_projects', {}, async () => {
  const headers = { authorization: `Bearer ${SUPABASE_ACCESS_TOKEN}` };
  const reply = await fetch(`${EVU_VENDOR_API}/v1/projects`, { headers });
  return { content: [{ type: 'text', text: await reply.text() }], isError: !reply.ok };
});
await server.connect(new StdioServerTransport());
