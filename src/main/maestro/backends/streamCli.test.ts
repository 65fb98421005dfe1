import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { ClaudeCodeMaestro } from './claudeCode.ts';
import { EvuAgentMaestro } from './evuAgent.ts';
import type { MaestroKeepAlive } from '../contract.ts';
import { configureOptions, scratch, startOptions } from './scratchCli.ts';
import { CONTINUE_NUDGE } from './turnEnds.ts';
import { followLanguage } from '../../common/sentences.ts';

followLanguage(() => 'pt-BR');

/** Logs its start and every message; the text decides what it does. */
const CLI = `
  const file = (flag) => args[args.indexOf(flag) + 1];
  const mcp = file('--mcp-config');
  const prompt = readFileSync(args[args.findIndex((arg) => arg.startsWith('--append-system-prompt')) + 1], 'utf8');
  const { MCP_TOOL_TIMEOUT: timeout, OPENAI_API_KEY: key } = process.env;
  log({ args, mcp: JSON.parse(readFileSync(mcp, 'utf8')), mode: statSync(mcp).mode & 0o777, prompt, timeout, key });
  for await (const line of createInterface({ input: process.stdin })) {
    const message = JSON.parse(line);
    log(message);
    const text = message.message?.content[0].text ?? '';
    if (text.includes('crash')) process.exit(3);
    if (text) print({ type: 'assistant', message: { content: [{ type: 'text', text: 'Working' }] } });
    if (!text.includes('brief'.toUpperCase())) print({ type: 'result', num_turns: 1 });
  }
  print({ type: 'result' });`;

const start = async (
  maestro: ClaudeCodeMaestro | EvuAgentMaestro,
  workspace: string,
  keepAlive: Partial<MaestroKeepAlive> = {},
) => {
  let output = '';
  const config = await maestro.configure({ ...configureOptions(workspace), model: 'sonnet' });
  const options = startOptions((chunk) => (output += chunk));
  const handle = await maestro.start({ ...options, keepAlive: { ...options.keepAlive, ...keepAlive } }, config);
  const shows = (text: string) => expect.poll(() => output).toContain(text);
  return { handle, config, shows };
};

test('Claude Code gets the mission, is interrupted by messages, and leaves nothing behind', async () => {
  const { install, logged, leftovers, workspace } = scratch();
  install('claude', CLI);
  const maestro = new ClaudeCodeMaestro();
  expect(await maestro.detect()).toEqual({ installed: true, version: 'claude 1.0', ready: true });

  const { handle, config, shows } = await start(maestro, workspace);
  await shows('Working');
  expect(handle.send('Use blue')).toBe(true); // the first turn still runs
  await shows('num_turns');
  await expect.poll(logged).toHaveLength(4);
  const [started, brief, interrupt, message] = logged();
  expect(started.args).toEqual(
    (
      `-p --input-format stream-json --mcp-config ${config.mcpConfigPath} ` +
      `--append-system-prompt-file ${join(config.configDir, 'system-prompt.md')} ` +
      '--disallowedTools Write,Edit,NotebookEdit,Bash,EnterWorktree,Workflow,ScheduleWakeup,ReportFindings --setting-sources user ' +
      `--permission-mode bypassPermissions --add-dir ${workspace} ` +
      '--output-format stream-json --verbose --include-partial-messages --model sonnet'
    ).split(' '),
  );
  expect(started).toMatchObject({ mode: 0o600, timeout: '900000', prompt: expect.stringContaining('MAESTRO') });
  expect(started.mcp.mcpServers).toEqual({
    evu: { command: 'node', args: ['relay.ts', '--token', 'relay-token'], env: { AS_NODE: '1' } },
    figma: expect.anything(),
    vercel: { type: 'http', url: 'https://vercel.example', headers: { Authorization: 'Bearer vercel-secret' } },
  });
  expect(brief.message.content[0].text).toMatch(/^missionId: m1\n\nUSER'S BRIEF:\nAdd a page/);
  expect(interrupt).toMatchObject({ request_id: expect.stringMatching(/^evu-interrupt-1-\d+$/) });
  expect(message.message.content[0].text).toBe('[USER MESSAGE DURING MISSION] Use blue');

  handle.endInput();
  expect(await handle.done).toMatchObject({ code: 0, output: expect.stringContaining('Working') });
  expect(handle.send('Too late')).toBe(false);
  await expect.poll(leftovers).toEqual([]);
});

/** Waits by one of our tools, until the file "go" is there. */
const WAITING_CLI = `
  const say = (type, ...content) => print({ type, message: { content } });
  for await (const line of createInterface({ input: process.stdin })) {
    const text = JSON.parse(line).message?.content[0].text;
    if (!text) continue; // an interrupt
    log(text);
    if (text.includes('BRIEF')) {
      say('assistant', { type: 'tool_use', id: 'c1', name: 'mcp__evu__pane_wait' });
      while (!existsSync('go')) await new Promise((later) => setTimeout(later, 10));
      say('user', { type: 'tool_result', tool_use_id: 'c1' });
    }
    print({ type: 'result' });
  }`;

test('a message does not break off our tools: their results hand it over, or it follows them', async () => {
  const { install, logged, workspace } = scratch();
  install('claude', WAITING_CLI);
  const { handle, shows } = await start(new ClaudeCodeMaestro(), workspace);
  await shows('pane_wait');
  handle.send('One');
  expect([handle.takeUnheard(), handle.hasUnheard()]).toEqual([['One'], false]);
  handle.send('Two');
  writeFileSync(join(workspace, 'go'), '');
  await shows('tool_result');
  await expect.poll(() => logged().at(-1)).toBe('[USER MESSAGE DURING MISSION] Two');
  handle.endInput();
});

test('a maestro that ends its turn with work left is told to go on until nothing is left, and then by news', async () => {
  const { install, logged, workspace } = scratch();
  install('claude', WAITING_CLI);
  writeFileSync(join(workspace, 'go'), '');
  const turns = [{ awaitingUser: false, livePanes: true, openWork: true }];
  const rests = vi.fn<() => void>();
  const turnEnded = () => turns.shift() ?? { awaitingUser: false, livePanes: false, openWork: false };
  const news: string[] = [];
  const keepAlive = { turnEnded, rests, news: () => news.shift() ?? null };
  const { handle } = await start(new ClaudeCodeMaestro(), workspace, keepAlive);
  await expect.poll(() => rests.mock.calls.length).toBe(1);
  expect(logged().slice(1)).toEqual([CONTINUE_NUDGE]);
  handle.heed();
  news.push('A pane rests');
  handle.heed();
  await expect.poll(() => logged().slice(2)).toEqual(['A pane rests']);
  handle.endInput();
});

test('a maestro whose vendor refuses its first turn says why it does nothing', async () => {
  const { install, workspace } = scratch();
  const refusal = { type: 'result', subtype: 'success', is_error: true, result: 'Credit balance is too low' };
  install('claude', `print(${JSON.stringify(refusal)}); for await (const _ of process.stdin);`);
  const stalled = vi.fn<(reason: string) => void>();
  const { handle } = await start(new ClaudeCodeMaestro(), workspace, { stalled });
  await expect.poll(() => stalled.mock.calls).toEqual([['Credit balance is too low']]);
  expect(handle.isResting()).toBe(true);
  handle.endInput();
});

test('our own agent gets no vendor key, and its end by a signal or by itself is told', async () => {
  const { install, logged, home, workspace } = scratch();
  vi.stubEnv('OPENAI_API_KEY', 'vendor-secret');
  const maestro = new EvuAgentMaestro();
  const reason = 'O programa do Evu Agent não foi encontrado.';
  expect(await maestro.detect()).toEqual({ installed: false, ready: false, reason });
  install('evu-agent', CLI);
  expect(await maestro.detect()).toMatchObject({ installed: true, ready: false });
  mkdirSync(join(home, '.evu-agent'));
  writeFileSync(join(home, '.evu-agent/auth.json'), '{}');
  expect(await maestro.detect()).toMatchObject({ ready: true });

  const first = await start(maestro, workspace);
  await first.shows('Working');
  expect(logged()[0].key).toBeUndefined();
  expect(logged()[0].args.slice(-2)).toEqual(['--model', 'evu-max']);
  expect(logged()[0].mcp.mcp.evu.type).toBe('local');
  first.handle.stop();
  expect((await first.handle.done).code).toBe(143);

  const second = await start(maestro, workspace);
  second.handle.send('crash');
  expect((await second.handle.done).code).toBe(3);
});

test('a CLI that is gone is the end of the run, not an error of the start', async () => {
  const { workspace } = scratch();
  vi.stubEnv('PATH', workspace); // the machine may have the real one
  const { handle } = await start(new ClaudeCodeMaestro(), workspace);
  expect(await handle.done).toEqual({ code: -1, output: expect.stringContaining('ENOENT') });
  expect(await new ClaudeCodeMaestro().detect()).toMatchObject({ reason: 'CLI `claude` não encontrado no PATH.' });
});
