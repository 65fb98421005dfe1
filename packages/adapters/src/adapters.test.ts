import { setDiscoveredModels } from '@halvek/shared/domain/modelCatalog';
import { afterEach, describe, expect, test } from 'vitest';
import type { AgentCommandOptions } from './adapter.ts';
import { adapterFor } from './adapters.ts';
import { modelForBackend } from './maestro.ts';
import { mcpServerForClaude, mcpServerForEvuAgent, mcpServerForGemini } from './mcp.ts';
import { paneDefaultModelFor } from './specs.ts';
import { tomlKey, tomlString, tomlValue } from './toml.ts';

const everything: AgentCommandOptions = {
  model: 'm',
  effort: 'high',
  cwd: '/w',
  sessionId: 'new',
  bypassPermissions: true,
  mcpConfigPath: '/mcp.json',
  mcpServers: { 'evu-board': { command: 'node', args: [], env: {} } },
  mcpAllowServers: ['a', 'b'],
  mcpEnv: { GROK_DISABLE_AUTOUPDATER: '0', HOME: '/private' },
  binPath: '/opt/evu-agent',
  authFilePath: '/auth.json',
  evuEventsPath: '/events.jsonl',
};

describe('command lines', () => {
  test.each([
    [
      'claude',
      'claude --model m --session-id new --effort high --mcp-config /mcp.json --permission-mode bypassPermissions' +
        ' --settings {"skipDangerousModePermissionPrompt":true}',
      /^claude --model m --resume old --effort high /,
    ],
    [
      'codex',
      'codex --model m -c model_reasoning_effort="high" --dangerously-bypass-approvals-and-sandbox' +
        ' -c check_for_update_on_startup=false' +
        ' -c mcp_servers.evu-board.command="node" -c mcp_servers.evu-board.args=[] -c mcp_servers.evu-board.env={}' +
        ' -c mcp_servers.evu-board.tool_timeout_sec=660 -c mcp_servers.evu-board.startup_timeout_sec=60' +
        ' -c mcp_servers.evu-board.required=true',
      /^codex resume old --model m /,
    ],
    ['gemini', 'gemini --model m --approval-mode yolo', 'gemini --model m --approval-mode yolo'],
    [
      'grok',
      'grok --model m --reasoning-effort high --yolo --allow MCPTool(a__*) --allow MCPTool(b__*)',
      /^grok --model m --reasoning-effort high --resume old --yolo /,
    ],
    ['cursor', 'cursor-agent --model m --force', 'cursor-agent --model m --resume=old --force'],
    [
      'evu',
      '/opt/evu-agent --model m --session-id new --mcp-config /mcp.json --auto --auth /auth.json' +
        ' --evu-events /events.jsonl',
      /^\/opt\/evu-agent --model m --resume old --mcp-config /,
    ],
    ['shell', 'bash', 'bash'],
  ] as const)('%s', (id, fresh, resumed) => {
    const line = (options: AgentCommandOptions) => {
      const { bin, args } = adapterFor(id).buildCommand(options);
      return [bin, ...args].join(' ');
    };
    expect(line(everything)).toBe(fresh);
    expect(line({ ...everything, resumeSessionId: 'old' })).toEqual(expect.stringMatching(resumed));
  });

  test('Claude Code is told every effort, and Codex asks before it leaves the folder', () => {
    expect(adapterFor('claude').buildCommand({ effort: 'medium' }).args).toEqual(['--effort', 'medium']);
    expect(adapterFor('codex').buildCommand({}).args.join(' ')).toContain('-a on-request -s workspace-write');
  });

  test('a private home wins over our own variables; vendor keys never reach the own agent CLI', () => {
    expect(adapterFor('grok').buildCommand(everything).env).toMatchObject({
      GROK_DISABLE_AUTOUPDATER: '0',
      HOME: '/private',
      TERM: 'xterm-256color',
    });
    expect(adapterFor('evu').buildCommand({})).toMatchObject({
      bin: 'evu-agent',
      unsetEnv: expect.arrayContaining(['ANTHROPIC_API_KEY', 'OPENCODE_CONFIG']),
    });
  });
});

test('TOML literals stay one value whatever they hold', () => {
  expect(tomlString('C:\\a "b"\n\u0007')).toBe('"C:\\\\a \\"b\\"\\n\\u0007"');
  expect([tomlKey('evu-board'), tomlKey('my server'), tomlKey('a.b')]).toEqual(['evu-board', '"my server"', '"a.b"']);
  expect([tomlValue(['a', 'b']), tomlValue(['a', 'b'], ' ')]).toEqual(['["a","b"]', '["a", "b"]']);
  expect([tomlValue({ a: '1', 'b c': '2' }), tomlValue({ a: '1' }, ' ')]).toEqual(['{a="1","b c"="2"}', '{a = "1"}']);
});

test('servers are shaped for each CLI', () => {
  const http = { url: 'https://x/mcp', headers: {} };
  const local = { command: 'npx', args: ['-y', 'x'], env: { A: '1' } };
  expect(mcpServerForClaude(http)).toEqual({ type: 'http', url: http.url, headers: {} });
  expect(mcpServerForGemini(http, { trust: true })).toEqual({ httpUrl: http.url, headers: {}, trust: true });
  expect(mcpServerForEvuAgent(local)).toEqual({ type: 'local', command: ['npx', '-y', 'x'], environment: { A: '1' } });
  expect(adapterFor('codex').buildCommand({ mcpServers: { 'a.b': http } }).args).not.toContainEqual(
    expect.stringContaining('http_headers'),
  );
});

describe('models', () => {
  afterEach(() => setDiscoveredModels({}));

  test('a new pane takes our default only while the installed CLI offers it', () => {
    expect(paneDefaultModelFor('claude')).toBe('opus');
    setDiscoveredModels({
      codex: [{ id: 'gpt-7', label: 'GPT-7', adapter: 'codex', tier: 'frontier', cost: 'high', bestFor: 'all' }],
    });
    expect(paneDefaultModelFor('codex')).toBe('gpt-7');
  });

  test('the maestro takes the squad model only on the CLI that it belongs to', () => {
    const squad = { maestroModel: 'sonnet' };
    expect(modelForBackend({ squad }, 'claude-code')).toBe('sonnet');
    expect(modelForBackend({ squad }, 'codex')).toBeNull();
    expect(modelForBackend({ squad, model: null }, 'claude-code')).toBeNull();
  });
});
