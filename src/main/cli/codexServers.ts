import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isHttpMcpServer, type McpServerSpec } from '@halvek/adapters/mcp';

const LAUNCHER = fileURLToPath(new URL('./startMcpServer.ts', import.meta.url));

const isSecretName = (name: string) => /key|token|secret|password/i.test(name);

/**
 * Codex takes its MCP servers as arguments, which every user of the machine can read in the process list. This keeps
 * their secrets out: a bearer token goes into `env`, which Codex must be started with, and the variables of a local
 * server into a file of `folder`, which must be private and stay until Codex has ended.
 */
export const codexServers = async (
  servers: Readonly<Record<string, McpServerSpec>>,
  folder: string,
): Promise<{ servers: Record<string, McpServerSpec>; env: Record<string, string> }> => {
  const env: Record<string, string> = {};
  const safe: Record<string, McpServerSpec> = {};
  for (const [index, [name, spec]] of Object.entries(servers).entries()) {
    safe[name] = spec;
    if (isHttpMcpServer(spec)) {
      const { Authorization = '', ...headers } = spec.headers ?? {};
      const token = /^Bearer (.+)$/.exec(Authorization)?.[1];
      if (!token) continue;
      const variable = `EVU_MCP_TOKEN_${index}`;
      env[variable] = token;
      safe[name] = { url: spec.url, headers, bearerTokenEnvVar: variable };
    } else if (Object.keys(spec.env).some(isSecretName)) {
      const file = join(folder, `server-${index}.json`);
      await writeFile(file, JSON.stringify(spec), { mode: 0o600 });
      // The variable makes a desktop runtime run the script instead of the app.
      safe[name] = { command: process.execPath, args: [LAUNCHER, file], env: { ELECTRON_RUN_AS_NODE: '1' } };
    }
  }
  return { servers: safe, env };
};
