import type { McpServer } from '../mcp.ts';
import type { ServerEntry } from './dialect.ts';

const KEY = String.raw`(?:"(?:[^"\\]|\\.)*"|[\w-]+)`;

/** The parts of a dotted key, without their quotes. */
const partsOf = (key: string) =>
  (key.match(new RegExp(KEY, 'g')) ?? []).map((part) => (part.startsWith('"') ? (JSON.parse(part) as string) : part));

/** Strings, numbers and lists look as they do in JSON; tables have "=" after their keys. */
const valueOf = (text: string): unknown =>
  JSON.parse(
    text.startsWith('{')
      ? text.replace(new RegExp(`([{,]\\s*)(${KEY})\\s*=`, 'g'), (_, before: string, key: string) => {
          return `${before}${key.startsWith('"') ? key : JSON.stringify(key)}:`;
        })
      : text,
  );

interface CodexEntry extends Partial<ServerEntry> {
  http_headers?: Record<string, string>;
  bearer_token_env_var?: string;
}

/** The tables under "mcp_servers", as a configuration file or one override a line. */
export const serversInToml = (text: string): Record<string, McpServer> => {
  const servers: Record<string, CodexEntry> = {};
  let table: string[] = [];
  for (const line of text.split('\n').map((raw) => raw.trim())) {
    const header = /^\[([^[\]]+)\]$/.exec(line);
    if (header) table = partsOf(header[1]!);
    const [, key, value] = new RegExp(`^((?:${KEY}\\.)*${KEY})\\s*=\\s*(.+)$`).exec(line) ?? [];
    if (header || !key || !value) continue;
    const [root, name, ...field] = [...table, ...partsOf(key)];
    if (root !== 'mcp_servers' || !name || !field.length) continue;
    const server = (servers[name] ??= {}) as Record<string, unknown>;
    if (field.length === 1) server[field[0]!] = valueOf(value);
    else server[field[0]!] = { ...(server[field[0]!] as object), [field[1]!]: valueOf(value) };
  }
  return Object.fromEntries(
    Object.entries(servers).map(([name, { url, headers, http_headers, bearer_token_env_var, ...local }]) => {
      if (!url) return [name, { command: '', ...local }];
      const token = bearer_token_env_var && { Authorization: `Bearer ${process.env[bearer_token_env_var]}` };
      return [name, { url, headers: { ...headers, ...http_headers, ...token } }];
    }),
  );
};
