import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CodexMaestro } from './codex.ts';
import { configureOptions, scratch, startOptions } from './scratchCli.ts';
import { followLanguage } from '../../common/sentences.ts';

followLanguage(() => 'pt-BR');

const CLI = `
  const { EVU_MCP_TOKEN_2: token } = process.env;
  log({ args, token, stdin: readFileSync(0, 'utf8') });
  const folder = process.env.HOME + '/.codex/sessions/2026/12/26';
  const usage = { input_tokens: 100, cached_input_tokens: 40, output_tokens: 7 };
  const info = { total_token_usage: { ...usage, turn: Date.now() }, last_token_usage: usage };
  const rows = [
    { type: 'session_meta', payload: { id: 't1' } },
    { type: 'event_msg', timestamp: new Date().toISOString(), payload: { type: 'token_count', info } },
  ];
  mkdirSync(folder, { recursive: true });
  appendFileSync(folder + '/rollout-t1.jsonl', rows.map((row) => JSON.stringify(row) + '\\n').join(''));
  print({ type: 'thread.started', thread_id: 't1' });
  await new Promise((later) => setTimeout(later, 300));
  print({ type: 'turn.completed', usage });`;

test('Codex leads a mission over several processes, with all it must know in their arguments', async () => {
  const { install, logged, leftovers, home, workspace } = scratch();
  const maestro = new CodexMaestro();
  install('codex', CLI);
  expect(await maestro.detect()).toMatchObject({ installed: true, ready: false });
  expect(await maestro.detect({ OPENAI_API_KEY: 'key' })).toMatchObject({ ready: true });
  mkdirSync(join(home, '.codex'));
  writeFileSync(join(home, '.codex/auth.json'), '{}');
  expect(await maestro.detect()).toEqual({ installed: true, version: 'codex 1.0', ready: true });

  let output = '';
  const config = await maestro.configure({ ...configureOptions(workspace), model: 'gpt-6-sol', effort: 'low' });
  const handle = await maestro.start(
    startOptions((chunk) => (output += chunk)),
    config,
  );
  await expect.poll(() => output).toContain('em espera');
  handle.send('Go on');
  await expect.poll(() => output).toMatch(/em espera.*em espera/s);
  const [first, second] = logged();

  expect(first.stdin).toMatch(/^missionId: m1/);
  expect(first.args.slice(0, 7).join(' ')).toBe(
    `exec --json --skip-git-repo-check --sandbox read-only -C ${workspace}`,
  );
  expect(first.args).toEqual(
    expect.arrayContaining([
      'gpt-6-sol',
      'model_reasoning_effort="low"',
      expect.stringMatching(/^developer_instructions="You are the MAESTRO/),
      'mcp_servers.evu.args=["relay.ts", "--token", "relay-token"]',
      'mcp_servers.evu.env={AS_NODE = "1"}',
      'mcp_servers.evu.required=true',
      'mcp_servers.figma.default_tools_approval_mode="approve"',
    ]),
  );
  expect(second.args.slice(0, 4)).toEqual(['exec', 'resume', 't1', '--json']);
  expect([second.args.at(-1), second.stdin]).toEqual(['-', '[USER MESSAGE DURING MISSION] Go on']);
  expect(second.args).not.toContain('-C');
  for (const { args, token } of [first, second]) {
    expect(args.join(' ')).not.toMatch(/(figma|vercel)-secret/);
    expect(token).toBe('vercel-secret');
  }
  expect(output).toContain('"bound":true'); // each request is told, not just the turn
  const renderer = maestro.createRenderer();
  expect(renderer.render(output).usage).toEqual({ input: 120, output: 14, cacheRead: 80, cacheWrite: 0 });
  handle.stop();
  expect((await handle.done).code).toBe(0);
  await expect.poll(leftovers).toEqual([]);
});
