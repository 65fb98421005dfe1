/** Claude Code, and our own agent CLI, which speaks like it. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { vendorKeysUnset } from '@halvek/adapters/evuAgent';
import { mcpServerForClaude, mcpServerForEvuAgent, type McpServerSpec } from '@halvek/adapters/mcp';
import { countOf, type JsonObject, listOf, numberOf, objectOf, shownOf, textOf } from '../../common/jsonFields.ts';
import { createConfigDir, jsonText } from '../homes/configDir.ts';
import { readJson } from '../logins.ts';
import { say } from '../texts.ts';
import { claudeHome } from '../userHomes.ts';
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
const writeFiles = async (
  { role, prompt, servers, cwd }: PlanOptions,
  key: string,
  shape: (spec: McpServerSpec) => object,
  settings?: JsonObject,
  usersServers: JsonObject = {},
) => {
  const shaped = Object.fromEntries(Object.entries(servers).map(([name, spec]) => [name, shape(spec)]));
  const files = {
    'mcp.json': jsonText({ [key]: { ...usersServers, ...shaped } }),
    'system-prompt.md': prompt,
    ...(settings && { 'settings.json': jsonText(settings) }),
  };
  const configDir = await createConfigDir(`evu-${role}-`, files);
  const mcpConfigPath = join(configDir, 'mcp.json');
  const plan = { kind: 'stream', cwd, configDir, mcpConfigPath, createReader: createClaudeReader } as const;
  const [promptPath, settingsPath] = [join(configDir, 'system-prompt.md'), join(configDir, 'settings.json')];
  return { plan, promptPath, settingsPath };
};

/** The user's settings that log in or lead to the model. */
const LOGIN_SETTINGS = ['env', 'apiKeyHelper', 'awsAuthRefresh', 'awsCredentialExport', 'gcpAuthRefresh'];

const loginSettings = async (): Promise<JsonObject> => {
  const settings = objectOf(await readJson(join(claudeHome(), 'settings.json')));
  return Object.fromEntries(LOGIN_SETTINGS.map((name) => [name, settings[name]]));
};

/**
 * What these settings forbid; their hooks and helpers stay out. A path like "/keys" counts from a root, which has to stand
 * in it, as we pass the rules from elsewhere.
 */
const prohibitionsIn = async (file: string, ...roots: string[]): Promise<string[]> => {
  const { deny } = objectOf(objectOf(await readJson(file))['permissions']);
  const rules = [deny].flat().flatMap((rule) => textOf(rule) ?? []);
  const plainRoots = roots.map((root) => root.replace(/[[\]*?\\]/g, '\\$&')); // "[shop]" would be a letter of a pattern
  return [
    ...new Set(plainRoots.flatMap((root) => rules.map((rule) => rule.replace(/\((?=\/(?!\/))/, () => `(/${root}`)))),
  ];
};

/** The project's, and those that the user has for it alone. */
const projectProhibitions = async (cwd: string): Promise<string[]> => {
  const files = ['settings.json', 'settings.local.json'].map((name) => join(cwd, '.claude', name));
  return (await Promise.all(files.map((file) => prohibitionsIn(file, cwd)))).flat();
};

/** Those that the user has added for this project alone. Without the project's settings, the CLI leaves them out too. */
const usersServersFor = async (cwd: string): Promise<JsonObject> => {
  const { projects } = objectOf(await readJson(join(homedir(), '.claude.json')));
  return objectOf(objectOf(objectOf(projects)[cwd])['mcpServers']);
};

/**
 * Denying tools is not enough: others, such as `EnterWorktree`, change things too, and new ones keep coming. The file
 * tools then reach nothing outside of the folder.
 */
const onlyGivenTools = ({ allowedTools = [], deniedTools = [], servers }: PlanOptions) => {
  const own = [...READING_TOOLS, ...WEB_TOOLS, ...allowedTools.filter((tool) => !tool.startsWith('mcp__'))];
  const tools = [...new Set(own)].filter((tool) => !deniedTools.includes(tool));
  const allowed = [...tools, ...allowedTools, ...Object.keys(servers).map((name) => `mcp__${name}`)];
  const lists = ['--tools', tools.join(','), '--allowedTools', [...new Set(allowed)].join(',')];
  return ['--restricted', '--strict-mcp-config', ...lists, '--permission-mode', 'dontAsk'];
};

/**
 * A project's settings name commands, which the CLI would run at once. So it gets of them only what they forbid, and
 * `CLAUDE.md`.
 */
export const claudePlan = async (options: PlanOptions): Promise<StreamPlan> => {
  const { cwd, deniedTools = [], keepsUserSetup } = options;
  const deny = await projectProhibitions(cwd);
  if (!keepsUserSetup) deny.push(...(await prohibitionsIn(join(claudeHome(), 'settings.json'), claudeHome(), cwd)));
  const settings = {
    ...(!keepsUserSetup && (await loginSettings())),
    ...(deny.length > 0 && { permissions: { deny } }),
  };
  const { plan, promptPath, settingsPath } = await writeFiles(
    options,
    'mcpServers',
    mcpServerForClaude,
    settings,
    keepsUserSetup ? await usersServersFor(cwd) : {},
  );
  const args = ['-p', '--input-format', 'stream-json', '--mcp-config', plan.mcpConfigPath];
  args.push('--append-system-prompt-file', promptPath);
  if (deniedTools.length > 0) args.push('--disallowedTools', deniedTools.join(','));
  if (keepsUserSetup) args.push('--setting-sources', 'user', '--permission-mode', 'bypassPermissions');
  else args.push(...onlyGivenTools(options));
  if (Object.keys(settings).length > 0) args.push('--settings', settingsPath);
  args.push('--add-dir', cwd, '--output-format', 'stream-json', '--verbose');
  args.push(...(options.args ?? []), ...modelArgs('--model', options));
  const env = {
    MCP_TOOL_TIMEOUT: String(TOOL_TIMEOUT_SEC * 1000),
    ...process.env,
    ...options.env,
    CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD: '1',
    // The session's transcript is kept, also when Claude Code itself has started us.
    CLAUDE_CODE_FORCE_SESSION_PERSISTENCE: '1',
    CLAUDE_CODE_CHILD_SESSION: undefined,
    CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1', // it would have memories saved by the Write tool, which none of these has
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
export const failureOf = ({ result, errors, subtype, api_error_status: status }: JsonObject): string => {
  const said = textOf(result) || [errors].flat().filter(textOf).join(' ');
  // "Not logged in · Please run /login": whoever reads that in a chat would write it there.
  const asked = said.replace(/\brun \/login\b/, 'run /login in a pane or terminal with this CLI');
  const reason = asked || `The turn failed (${textOf(subtype) || 'error'}).`;
  const full = numberOf(status) && !reason.includes(shownOf(status)) ? `${reason} (${shownOf(status)})` : reason;
  // Of a login that has expired, it says only to "obtain a new token". But no login helps against a wrong API key.
  return numberOf(status) === 401 && !/\/login|api.key/i.test(full) ? `${full} ${say('logInAgain')}` : full;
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
