import { type JsonObject, objectOf, parseObject, shownOf, textOf } from '../../common/jsonFields.ts';
import { prepareGrokHome } from '../homes/grokHome.ts';
import { addUsage, delta, NO_TOKENS, type Reader, readUsage, remainder, used } from './events.ts';
import {
  isOffline,
  modelArgs,
  type OneShotPlan,
  ourServersIn,
  type PlanOptions,
  WEB_TOOLS,
  withoutNul,
} from './plan.ts';

/** Offers the CLI's reading tools only. */
const GROK_READ_ONLY_ARGS = '--tools read_file,grep,list_dir --deny Bash --deny Edit --deny Write'.split(' ');

const grokPreamble = (options: PlanOptions) => `In this CLI, MCP tools are reached through the built-in meta-tools.
Call search_tool to find them, and use_tool with the fully-qualified tool name, for example:
tool_name "${options.exampleTool}".
Every tool of ${ourServersIn(options)} named in the instructions that follow is available that way.
Call the tools; never describe a call instead of making it.`;

export const grokPlan = async (options: PlanOptions): Promise<OneShotPlan> => {
  const { cwd, servers } = options;
  const home = await prepareGrokHome({ servers, inheritUserConfig: false, label: options.role });
  const shared = ['--output-format', 'streaming-json', '--always-approve', '--cwd', cwd];
  shared.push('--no-auto-update', '--no-subagents', ...GROK_READ_ONLY_ARGS);
  if (isOffline(options)) shared.push(...WEB_TOOLS.flatMap((tool) => ['--deny', tool]));
  shared.push('--rules', withoutNul(`${grokPreamble(options)}\n\n${options.prompt}`));
  shared.push(...(options.args ?? []), ...modelArgs('-m', options));
  return {
    kind: 'oneshot',
    label: 'Grok',
    command: 'grok',
    cwd,
    env: {
      ...process.env,
      ...options.env,
      ...home.env,
      // Only our servers: not those that the user has configured for other CLIs.
      GROK_CLAUDE_MCPS_ENABLED: 'false',
      GROK_CURSOR_MCPS_ENABLED: 'false',
      ...(!options.keepsUserSetup && { GROK_IMAGE_GEN: '0' }), // pictures go through our own tool
      NO_COLOR: '1',
    },
    configDir: home.dir,
    turn(sessionId, text) {
      const prompt = withoutNul(text).replace(/^-/, '\n-'); // or it is taken for a flag
      return { args: ['-p', prompt, ...(sessionId ? ['--resume', sessionId] : []), ...shared], stdinText: null };
    },
    sessionIdOf: ({ type, sessionId }) => (type === 'end' && textOf(sessionId)) || null,
    createReader: createGrokReader,
  };
};

/** Of a call of the CLI's own tool for MCP servers, the tool behind it. Its first event may not know that yet. */
export const unwrapUseTool = ({ toolName, title, rawInput }: JsonObject): { name: string; input: unknown } => {
  const name = textOf(toolName) ?? shownOf(title, 'tool');
  const { tool_name: target, tool_input: input } = name === 'use_tool' ? objectOf(rawInput) : {};
  if (typeof target !== 'string' || !target) return { name, input: rawInput };
  return { name: target, input: typeof input === 'string' ? parseObject(input) : input };
};

/** Why the turn has failed; null when it has not. */
export const grokFailure = ({ stopReason }: JsonObject): string | null =>
  ['error', 'refusal', 'cancelled'].find((reason) => reason === stopReason) ?? null;

export const createGrokReader = (): Reader => {
  const announced = new Set<unknown>();
  /** The CLI tells the turn's total again at its end. */
  let counted = NO_TOKENS;
  let complaint: string | undefined;

  return (event) => {
    switch (event['type']) {
      case 'text':
        return delta(textOf(event['data']));
      case 'tool_call': {
        const call = unwrapUseTool(event);
        if (call.name === 'use_tool' || announced.has(event['toolCallId'])) return [];
        announced.add(event['toolCallId']);
        return [{ kind: 'tool', ...call }];
      }
      case 'usage':
        counted = addUsage(counted, readUsage(event['usage']));
        return used(readUsage(event['usage']));
      case 'error':
        complaint = textOf(event['message']) ?? shownOf(event['data'], 'error');
        return [{ kind: 'noise', text: complaint }];
      case 'end': {
        const stopped = grokFailure(event);
        const failure = stopped && (complaint ?? `The turn failed (${stopped}).`);
        return [...used(remainder(readUsage(event['usage']), counted)), { kind: 'result', failure }];
      }
      default:
        return [];
    }
  };
};
