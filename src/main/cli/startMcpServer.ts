/** A program of its own: starts the MCP server that a file describes, in place of an agent CLI that must not see it. */
import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import type { LocalMcpServer } from '@halvek/adapters/mcp';
import { commandFor } from '../common/program.ts';

const server = JSON.parse(readFileSync(process.argv[2] ?? '', 'utf8')) as LocalMcpServer;
const { file, args, verbatim } = await commandFor(server.command, server.args);
const child = spawn(file, args, {
  stdio: 'inherit',
  env: { ...process.env, ELECTRON_RUN_AS_NODE: undefined, ...server.env },
  windowsVerbatimArguments: verbatim,
  windowsHide: true,
});
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => child.kill(signal));
child.on('error', (error) => {
  console.error(`${server.command} did not start: ${error.message}`);
  process.exit(127);
});
child.on('exit', (code) => process.exit(code ?? 1));
