import { mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isHttpMcpServer, mcpServerOverrides } from '@halvek/adapters/mcp';
import { expect, onTestFinished, test } from 'vitest';
import { codexServers } from './codexServers.ts';
import { run } from '../common/run.ts';

test('no secret stands in the arguments, and the servers get it all the same', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'evu-codex-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const relay = { command: 'node', args: ['relay.ts'], env: { AS_NODE: '1' } };
  const { servers, env } = await codexServers(
    {
      relay,
      db: { command: 'sh', args: ['-c', 'cat; echo "$DB_ACCESS_TOKEN"; exit 4'], env: { DB_ACCESS_TOKEN: 's3cret' } },
      web: { url: 'https://web.example', headers: { Authorization: 'Bearer s3cret' } },
    },
    folder,
  );
  const args = Object.entries(servers).flatMap(([name, spec]) => mcpServerOverrides(name, spec));
  expect(args.join(' ')).not.toContain('s3cret');
  expect(args).toContain('mcp_servers.web.bearer_token_env_var="EVU_MCP_TOKEN_2"');
  expect(env).toEqual({ EVU_MCP_TOKEN_2: 's3cret' });
  expect(servers['relay']).toBe(relay);

  const db = servers['db']!;
  if (isHttpMcpServer(db)) throw new Error('not a local server');
  expect((await stat(db.args[1]!)).mode & 0o777).toBe(0o600);
  const { stdout, code } = await run(db.command, db.args, { timeoutMs: 10_000, input: 'asked ' });
  expect([stdout, code]).toEqual(['asked s3cret\n', 4]);
});
