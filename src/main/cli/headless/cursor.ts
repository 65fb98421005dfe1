import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  countOf,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  parseObject,
  shownOf,
  textOf,
} from '../../common/jsonFields.ts';
import { jsonText, writePrivateFile } from '../homes/configDir.ts';
import { prepareCursorHome } from '../homes/cursorHome.ts';
import { cursorFolders, readJson } from '../logins.ts';
import { delta, type Reader, type Tokens, unlessEmpty, used } from './events.ts';
import {
  isOffline,
  modelArgs,
  type OneShotPlan,
  ourServersIn,
  type PlanOptions,
  probeVersion,
  WEB_TOOLS,
  withoutNul,
} from './plan.ts';

const CURSOR_BINARIES = ['cursor-agent', 'agent'] as const;

/** Refuses every change of a file, every command, and what the user forbids by their own file, which this one replaces. */
const cursorCliConfig = async (options: PlanOptions) => {
  const { chosen, usual } = cursorFolders();
  const usersFiles = (chosen ? [chosen] : usual).map((folder) => join(folder, 'cli-config.json'));
  const users = await Promise.all(
    usersFiles.map(async (file) => objectOf(objectOf(await readJson(file))['permissions'])['deny']),
  );
  const web = isOffline(options) ? WEB_TOOLS.map((tool) => `${tool}(*)`) : [];
  const deny = ['Write(**)', 'Shell(*)', ...web, ...users.flat().flatMap((rule) => textOf(rule) ?? [])];
  return { version: 1, editor: { vimMode: false }, permissions: { allow: [], deny } };
};

const cursorPreamble = (options: PlanOptions) =>
  [
    'You are an autonomous orchestration agent running inside the Cursor CLI in non-interactive mode.',
    `Use the MCP tools of ${ourServersIn(options)} by calling them directly.`,
    'Never describe a tool call instead of making it.',
    'Writing files and running shell commands are switched off for you; the instructions that follow say why.',
    'Be concise and act.',
  ].join('\n');

export const resolveCursorBinary = async (): Promise<{ command: string; version: string } | null> => {
  for (const command of CURSOR_BINARIES) {
    const version = await probeVersion(command);
    if (version !== null) return { command, version };
  }
  return null;
};

export const cursorPlan = async (options: PlanOptions): Promise<OneShotPlan> => {
  const { cwd, servers } = options;
  const command = (await resolveCursorBinary())?.command ?? CURSOR_BINARIES[0];
  const home = await prepareCursorHome({ servers, inheritUserConfig: false, label: options.role });
  const cliConfigDir = join(home.dir, 'config');
  try {
    await mkdir(cliConfigDir, { mode: 0o700 });
    await writePrivateFile(join(cliConfigDir, 'cli-config.json'), jsonText(await cursorCliConfig(options)));
  } catch (error) {
    await home.cleanup();
    throw error;
  }
  const shared = ['--print', '--output-format', 'stream-json', '--force', '--trust', '--workspace', cwd];
  shared.push(...(options.args ?? []), ...modelArgs('--model', options));
  return {
    kind: 'oneshot',
    label: 'Cursor',
    command,
    cwd,
    env: { ...process.env, ...options.env, ...home.env, CURSOR_CONFIG_DIR: cliConfigDir, NO_COLOR: '1' },
    configDir: home.dir,
    turn(sessionId, text) {
      // The CLI takes no system prompt of its own.
      const prompt = withoutNul(sessionId ? text : [cursorPreamble(options), options.prompt, '---', text].join('\n\n'));
      const resume = sessionId ? ['--resume', sessionId] : [];
      return { args: [...shared, ...resume, '--', prompt], stdinText: null };
    },
    sessionIdOf: ({ type, subtype, session_id: id }) => (type === 'system' && subtype === 'init' && textOf(id)) || null,
    createReader: createCursorReader,
  };
};

export const assistantText = (event: JsonObject): string => {
  const { content } = objectOf(event['message']);
  const texts = listOf(content).map(({ type, text }) => (type === 'text' && textOf(text)) || '');
  return textOf(content) ?? texts.join('');
};

/** The record has one member: its name tells the kind of tool. */
export const describeToolCall = (record: unknown): { name: string; input?: unknown; result?: unknown } => {
  if (!isObject(record)) return { name: 'tool' };
  const [kind = 'tool', value] = Object.entries(record)[0] ?? [];
  const { name, args, arguments: raw, result } = objectOf(value);
  if (kind === 'function') {
    return { name: textOf(name) ?? 'tool', input: typeof raw === 'string' ? parseObject(raw) : raw, result };
  }
  if (kind !== 'mcpToolCall') return { name: kind.replace(/ToolCall$/, ''), input: args, result };

  const call = objectOf(args);
  const provider = textOf(call['providerIdentifier']);
  const tool = textOf(call['toolName']) ?? textOf(call['name']) ?? 'mcp';
  const isComplete = !provider || tool.startsWith(provider);
  return { name: isComplete ? tool : `${provider}_${tool}`, input: call['args'] ?? call, result };
};

export const cursorUsage = (usage: unknown): Tokens | null => {
  const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens } = objectOf(usage);
  return unlessEmpty({
    input: countOf(inputTokens),
    output: countOf(outputTokens),
    cacheRead: countOf(cacheReadTokens),
    cacheWrite: countOf(cacheWriteTokens),
  });
};

export const cursorFailed = ({ is_error: isError, subtype }: JsonObject): boolean =>
  isError === true || (subtype ?? 'success') !== 'success';

export const createCursorReader = (): Reader => {
  /** A message that came in pieces comes once more as a whole. */
  let cameInPieces = false;

  return (event) => {
    switch (event['type']) {
      case 'assistant': {
        if (typeof event['model_call_id'] === 'string') return []; // an echo of what came before
        const isPiece = typeof event['timestamp_ms'] === 'number';
        cameInPieces ||= isPiece;
        return isPiece || !cameInPieces ? delta(assistantText(event)) : [];
      }
      case 'tool_call': {
        const { name, input } = describeToolCall(event['tool_call']);
        return event['subtype'] === 'started' ? [{ kind: 'tool', name, input }] : [];
      }
      case 'result': {
        const text = textOf(event['result'])?.trim();
        const failure = cursorFailed(event) ? text || `The turn failed (${shownOf(event['subtype'], 'error')}).` : null;
        return [...used(cursorUsage(event['usage'])), { kind: 'result', failure, text }];
      }
      default:
        return [];
    }
  };
};
