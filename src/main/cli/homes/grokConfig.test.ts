import type { McpServerSpec } from '@halvek/adapters/mcp';
import { expect, test } from 'vitest';
import { mergeGrokConfig } from './grokConfig.ts';

const servers: Record<string, McpServerSpec> = {
  'evu-board': { command: 'node', args: ['relay.js', '--x'], env: { TOKEN: 't' } },
  'my web': { url: 'https://w.example', headers: { Authorization: 'Bearer t' } },
};
const OURS = `[mcp_servers.evu-board]
command = "node"
args = ["relay.js", "--x"]
env = {TOKEN="t"}

[mcp_servers."my web"]
url = "https://w.example"
headers = {Authorization="Bearer t"}
`;

const merge = (text: string, ours = servers) => {
  const said: string[] = [];
  return { text: mergeGrokConfig(text, ours, (line) => said.push(line)), said };
};

test('the tables of our servers replace those of the user, and every other line stays as it is', () => {
  const before = `\
# settings
theme = "a # b"   # why
text = """
[mcp_servers.evu-board]"""""
list = [
[1],
]`;
  const dropped = '[mcp_servers."evu-board"]\ncommand = "old"\n# old\n[mcp_servers.evu-board.env]\nA = """\n1"""\n';
  const after = "[mcp_servers.other] # mine\ncommand = 'x'\n# the end";
  const kept = `${before}\n${after}`;
  expect(merge(`\uFEFF${before}\n${dropped}${after}\n\n \n`)).toEqual({ text: `${kept}\n\n${OURS}`, said: [] });
  expect(merge(dropped).text).toBe(OURS);
  expect(merge('a = 1', {}).text).toBe('a = 1\n');
  expect(merge('', {}).text).toBe('\n');
});

test.each([
  ['a = """\nopen', 'string multilinha sem fim'],
  ['a = 1\n?', 'linha 2 não tokenizada'],
  ['["\\uD800"]', 'linha 1 não tokenizada'],
  ['[mcp_servers.evu-board]\n[[mcp_servers]]', 'linha 2: [[mcp_servers]]'],
  ['mcp_servers.evu-board.command = "x"', 'linha 1: servidor do Evu definido fora de um cabeçalho de tabela'],
  ['[mcp_servers]\nother = {}\n"my web" = {}', 'linha 3: servidor do Evu definido fora de um cabeçalho de tabela'],
])('a file that could end up broken is not merged: %j', (text, reason) => {
  const said = [`grok config.toml do usuário não foi mesclado (${reason}); este pane usa só os servidores MCP do Evu`];
  expect(merge(text)).toEqual({ text: OURS, said });
});
