/** The configuration file of a Grok run: the user's own text, with our MCP servers after it. */
import { isHttpMcpServer, type McpServerSpec } from '@halvek/adapters/mcp';
import { tomlKey, tomlString, tomlValue } from '@halvek/adapters/toml';
import { tomlScan, tomlStatement } from '../tomlScan.ts';
import type { Log } from './privateHome.ts';

type Servers = Readonly<Record<string, McpServerSpec>>;

export const grokConfigToml = (servers: Servers): string =>
  `${Object.entries(servers)
    .map(([name, spec]) => [`[mcp_servers.${tomlKey(name)}]`, ...linesOf(spec)].join('\n'))
    .join('\n\n')}\n`;

const linesOf = (spec: McpServerSpec): string[] => {
  if (!isHttpMcpServer(spec)) {
    return [
      `command = ${tomlString(spec.command)}`,
      `args = ${tomlValue(spec.args, ' ')}`,
      `env = ${tomlValue(spec.env)}`,
    ];
  }
  const url = `url = ${tomlString(spec.url)}`;
  return spec.headers ? [url, `headers = ${tomlValue(spec.headers)}`] : [url];
};

/**
 * Our servers take the place of the user's of the same name; every other line stays as it is written. A text that we
 * can't follow is left out as a whole, since half of it could be a file that the CLI refuses.
 */
export const mergeGrokConfig = (userText: string, servers: Servers, log: Log): string => {
  const text = userText.replace(/^\uFEFF/, '');
  const generated = grokConfigToml(servers);
  if (!text.trim()) return generated;
  const kept = withoutServers(text, new Set(Object.keys(servers)));
  if ('problem' in kept) {
    log(`grok config.toml do usuário não foi mesclado (${kept.problem}); este pane usa só os servidores MCP do Evu`);
    return generated;
  }
  if (!Object.keys(servers).length) return text.endsWith('\n') ? text : `${text}\n`;
  return kept.text ? `${kept.text}\n\n${generated}` : generated;
};

/** The text without the tables of these servers, or why it can't be known. */
const withoutServers = (text: string, names: ReadonlySet<string>): { text: string } | { problem: string } => {
  // The added line end shows whether a string is still open.
  if (tomlScan(`${text}\n`).lines.at(-1)!.inString) return { problem: 'string multilinha sem fim' };
  if (!names.size) return { text };

  const { masked, lines } = tomlScan(text);
  const written = text.split('\n');
  const kept: string[] = [];
  let table: string[] = [];
  let skipping = false;
  for (const [index, maskedLine] of masked.split('\n').entries()) {
    if (lines[index]!.top && maskedLine.trim()) {
      const statement = tomlStatement(maskedLine, lines[index]!.header);
      const line = `linha ${index + 1}`;
      if (!statement) return { problem: `${line} não tokenizada` };
      if (statement.type === 'header') {
        table = statement.path;
        if (statement.isArray && table.length === 1 && table[0] === 'mcp_servers') {
          return { problem: `${line}: [[mcp_servers]]` };
        }
        skipping = table[0] === 'mcp_servers' && table[1] !== undefined && names.has(table[1]);
      } else if (!skipping) {
        const [first, name] = [...table, ...statement.path];
        if (first === 'mcp_servers' && (name === undefined || names.has(name))) {
          return { problem: `${line}: servidor do Evu definido fora de um cabeçalho de tabela` };
        }
      }
    }
    if (!skipping) kept.push(written[index]!);
  }
  const last = kept.findLastIndex((line) => line.trim());
  return { text: kept.slice(0, last + 1).join('\n') };
};
