/** Claude Code, and our own agent CLI, which speaks like it. */
import { join } from 'node:path';
import { vendorKeysUnset } from '@halvek/adapters/evuAgent';
import { isOurRelay, mcpServerForClaude, mcpServerForEvuAgent, type McpServerSpec } from '@halvek/adapters/mcp';
import { countOf, type JsonObject, listOf, numberOf, objectOf, shownOf, textOf } from '../../common/jsonFields.ts';
import { createConfigDir, jsonText } from '../homes/configDir.ts';
import { addUsage, delta, NO_TOKENS, type Reader, readUsage, remainder, type StreamEvent, used } from './events.ts';
import { asNoCommand, modelArgs, type PlanOptions, type StreamPlan, TOOL_TIMEOUT_SEC, WEB_TOOLS } from './plan.ts';
import { ResponseOutput } from './responseOutput.ts';
import { UsageDeduper } from './usageDeduper.ts';

const READING_TOOLS = ['Read', 'Glob', 'Grep'];

export const evuAgentBin = (): string => process.env['EVU_AGENT_BIN'] || 'evu-agent';

/** `blocks`: pictures and documents. */
export const userMessage = (text: string, blocks: readonly object[] = []): string => {
  const content = [...blocks, { type: 'text', text: asNoCommand(text) }];
  return `${JSON.stringify({ type: 'user', message: { role: 'user', content } })}\n`;
};

/** The prompt goes by a file, as an argument may be too short for it. */
const writeFiles = async (options: PlanOptions, key: string, shape: (spec: McpServerSpec) => object) => {
  const { role, prompt, servers, cwd } = options;
  const shaped = Object.fromEntries(Object.entries(servers).map(([name, spec]) => [name, shape(spec)]));
  const files = { 'mcp.json': jsonText({ [key]: shaped }), 'system-prompt.md': prompt };
  const configDir = await createConfigDir(`evu-${role}-`, files);
  const mcpConfigPath = join(configDir, 'mcp.json');
  const plan = { kind: 'stream', cwd, configDir, mcpConfigPath, createReader: createClaudeReader } as const;
  return { plan, promptPath: join(configDir, 'system-prompt.md') };
};

/** Denying tools is not enough: others, such as `EnterWorktree`, change things too, and new ones keep coming. */
const onlyGivenTools = ({ allowedTools = [], deniedTools = [], servers }: PlanOptions) => {
  const own = [...READING_TOOLS, ...WEB_TOOLS, ...allowedTools.filter((tool) => !tool.startsWith('mcp__'))];
  const ours = Object.keys(servers).flatMap((name) => (isOurRelay(name) ? `mcp__${name}` : []));
  return [
    '--strict-mcp-config',
    '--tools',
    [...new Set(own)].filter((tool) => !deniedTools.includes(tool)).join(','),
    ...(allowedTools.length > 0 ? ['--allowedTools', [...allowedTools, ...ours].join(',')] : []),
  ];
};

export const claudePlan = async (options: PlanOptions): Promise<StreamPlan> => {
  const { deniedTools = [] } = options;
  const { plan, promptPath } = await writeFiles(options, 'mcpServers', mcpServerForClaude);
  const args = ['-p', '--input-format', 'stream-json', '--mcp-config', plan.mcpConfigPath];
  args.push('--append-system-prompt-file', promptPath);
  if (deniedTools.length > 0) args.push('--disallowedTools', deniedTools.join(','));
  if (!options.keepsUserSetup) args.push(...onlyGivenTools(options));
  args.push('--permission-mode', 'bypassPermissions', '--output-format', 'stream-json', '--verbose');
  args.push(...(options.args ?? []), ...modelArgs('--model', options));
  const env = {
    MCP_TOOL_TIMEOUT: String(TOOL_TIMEOUT_SEC * 1000),
    ...process.env,
    ...options.env,
    // The session's transcript is kept, also when Claude Code itself has started us.
    CLAUDE_CODE_FORCE_SESSION_PERSISTENCE: '1',
    CLAUDE_CODE_CHILD_SESSION: undefined,
  };
  return { ...plan, label: 'Claude Code CLI', command: 'claude', args, env };
};

export const evuPlan = async (options: PlanOptions): Promise<StreamPlan> => {
  const { deniedTools = [] } = options;
  const { plan, promptPath } = await writeFiles(options, 'mcp', mcpServerForEvuAgent);
  const args = ['--headless', '--input-format', 'stream-json', '--output-format', 'stream-json'];
  args.push('--mcp-config', plan.mcpConfigPath, '--append-system-prompt', promptPath);
  if (deniedTools.length > 0) args.push('--disallow-tools', deniedTools.join(',').toLowerCase());
  args.push(...(options.args ?? []), ...modelArgs('--model', options));
  const env = { ...process.env, ...options.env, ...vendorKeysUnset() };
  return { ...plan, label: 'Evu Agent', command: evuAgentBin(), args, env };
};

/** A refusal of the API ends with the subtype "success", and its reason in place of the answer. */
const failureOf = ({ result, errors, subtype, api_error_status: status }: JsonObject): string => {
  const said = textOf(result) || [errors].flat().filter(textOf).join(' ');
  // "Not logged in · Please run /login": whoever reads that in a chat would write it there.
  const asked = said.replace(/\brun \/login\b/, 'run /login in a pane or terminal with this CLI');
  const reason = asked || `The turn failed (${textOf(subtype) || 'error'}).`;
  return numberOf(status) && !reason.includes(shownOf(status)) ? `${reason} (${shownOf(status)})` : reason;
};

export const createClaudeReader = (): Reader => {
  const responses = new UsageDeduper();
  const response = new ResponseOutput();
  /** The tokens of this turn. Each block of a response repeats its usage, and the result holds all of it again. */
  let counted = NO_TOKENS;
  /** The CLI tells the cost of its whole process. */
  let costSoFar = 0;
  /** A text that came in pieces comes once more as a whole. */
  let cameInPieces = false;

  const assistant = (event: JsonObject): StreamEvent[] => {
    const { id, model, content, usage } = objectOf(event['message']);
    const isBotsOwn = model !== '<synthetic>' && !event['parent_tool_use_id']; // neither the API's refusal nor a sub-agent
    const blocks = listOf(content).flatMap(({ type, text, name, input }): StreamEvent[] => {
      if (type === 'tool_use') return [{ kind: 'tool', name: shownOf(name, 'tool'), input }];
      return type === 'text' && isBotsOwn && !cameInPieces ? delta(textOf(text)) : [];
    });
    if (listOf(content).some(({ type }) => type === 'text')) cameInPieces = false;
    const tokens = usage && responses.isNew(textOf(id)) ? readUsage(usage) : null;
    if (tokens && !event['parent_tool_use_id']) response.begin(tokens.output);
    counted = addUsage(counted, tokens);
    return [...blocks, ...used(tokens)];
  };

  const result = (event: JsonObject): StreamEvent[] => {
    const rest = remainder(readUsage(event['usage']), counted);
    const total = numberOf(event['total_cost_usd']);
    const costUsd = total !== undefined && total >= costSoFar ? total - costSoFar : total;
    const credits = numberOf(event['credits'] ?? event['total_credits']);
    const failure = event['is_error'] === true ? failureOf(event) : null;
    counted = NO_TOKENS;
    costSoFar = total ?? costSoFar;
    cameInPieces = false;
    return [...used(rest), { kind: 'result', failure, text: textOf(event['result']), costUsd, credits }];
  };

  return (event) => {
    if (event['type'] === 'assistant') return assistant(event);
    if (event['type'] === 'result') return result(event);
    if (event['subtype'] === 'api_retry') return [{ kind: 'retry', afterSec: countOf(event['retry_delay_ms']) / 1000 }];
    if (event['type'] !== 'stream_event' || event['parent_tool_use_id']) return [];
    const { type, text } = objectOf(objectOf(event['event'])['delta']);
    if (type !== 'text_delta') {
      const more = { ...NO_TOKENS, output: response.more(event) };
      counted = addUsage(counted, more);
      return used(more);
    }
    cameInPieces = true;
    return delta(textOf(text));
  };
};
