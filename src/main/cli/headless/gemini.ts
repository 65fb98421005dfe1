import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { countOf, isObject, objectOf, parseObject, shownOf, textOf } from '../../common/jsonFields.ts';
import { geminiTrustEnv } from '../geminiConfig.ts';
import { withCopies } from '../geminiFiles.ts';
import { EMPTY_FOLDER, prepareGeminiHome } from '../homes/geminiHome.ts';
import { delta, type Reader, type Tokens, used } from './events.ts';
import { asNoCommand, isOffline, modelArgs, type OneShotPlan, ourServersIn, type PlanOptions } from './plan.ts';

/** The CLI's own tools that change files or run commands. */
const GEMINI_EXCLUDED_TOOLS = ['write_file', 'replace', 'edit', 'run_shell_command'];
const GEMINI_WEB_TOOLS = ['web_fetch', 'google_web_search'];

/** All that the CLI would take for the path. With a quote or a slash, it could lead to any other. */
const EMAIL_HOST = /^[\w-]+(?:\.[\w-]+)+[^"\\/@]*$/;

/**
 * The CLI would read each file that a text names as "@keys.txt", also one that its tools may not. The "@" of an e-mail
 * address stays as it is, unless the project has a file with the name of its host.
 */
export const withoutFiles = (text: string, project: string): string =>
  text.replace(/(?<=([\w.+-]?))(?<!\\)@(?=([^ \t\n\r,;!?()[\]{}]+))/g, (_, before: string, path: string) => {
    const isEmail = before && EMAIL_HOST.test(path) && !existsSync(join(project, path.replace(/\.+$/, '')));
    return isEmail ? '@' : '\\@';
  });

const geminiPreamble = (options: PlanOptions) =>
  [
    'You are an autonomous coding agent running inside the Gemini CLI in non-interactive mode.',
    `You start in an empty folder. The one that you work on is ${options.cwd}: give the file tools whole paths in it.`,
    `Use the tools made available to you (read-only file tools and the MCP tools of ${ourServersIn(options)}) by calling them directly.`,
    ...(options.prompt.includes('ask_user')
      ? ['The tool that the instructions call ask_user is named evu_ask_user here.']
      : []),
    'In the messages, "\\@" stands for "@": write and pass on "@".',
    'Never describe a tool call instead of making it.',
    'Writing and shell tools are switched off by the app, as the instructions that follow explain.',
    'Be concise and act.',
    ...(options.overview
      ? [
          `The uppermost files and folders in ${options.cwd} as you began, without what git ignores (there may be others by now):`,
          ...options.overview,
        ]
      : []),
  ].join('\n');

export const geminiPlan = async (options: PlanOptions): Promise<OneShotPlan> => {
  const { cwd, servers } = options;
  const env = { ...process.env, ...options.env };
  const trust = await geminiTrustEnv(cwd, process.env);
  const home = await prepareGeminiHome({
    label: options.role,
    project: cwd,
    ...(options.overview && { hidesTree: true }),
    servers,
    trustServers: true,
    onlyTheseServers: !options.keepsUserSetup,
    excludedTools: [...GEMINI_EXCLUDED_TOOLS, ...(isOffline(options) ? GEMINI_WEB_TOOLS : [])],
    files: { 'system.md': `${geminiPreamble(options)}\n\n${options.prompt}\n` },
    env,
  });
  const shared = ['--output-format', 'stream-json', '--approval-mode', 'yolo'];
  shared.push(...(options.args ?? []), ...modelArgs('-m', options));
  const start = join(home.dir, EMPTY_FOLDER);
  const readable = (text: string) => withCopies(text, options.fileStores ?? [], start);
  return {
    kind: 'oneshot',
    label: 'Gemini',
    command: 'gemini',
    cwd: start,
    env: {
      ...env,
      ...home.env,
      ...trust,
      GEMINI_SYSTEM_MD: join(home.dir, 'system.md'),
      GEMINI_SANDBOX: 'false', // this approval mode would start a container
      NO_COLOR: '1',
    },
    configDir: home.dir,
    // As the value of `-p`, a text that begins with "-" is taken for a flag.
    turn: (_sessionId, text) => ({ args: shared, stdinText: withoutFiles(asNoCommand(readable(text)), cwd) }),
    forgets: true, // after `--resume`, 0.61 sends every result of a tool twice, which Google's service refuses
    sessionIdOf: ({ type, session_id: id }) => (type === 'init' && textOf(id)) || null,
    createReader: () => readGemini,
  };
};

export const geminiUsage = (stats: unknown): Tokens | null => {
  if (!isObject(stats)) return null;
  const cacheRead = countOf(stats['cached']);
  const input = stats['input'] ?? Math.max(0, countOf(stats['input_tokens']) - cacheRead);
  return { input: countOf(input), output: countOf(stats['output_tokens']), cacheRead, cacheWrite: 0 };
};

/** The CLI quotes the service's whole answer, at times within another. By the code, a used up limit is known. */
const reasonIn = (answer: string): string | null => {
  const { message, code } = objectOf(parseObject(answer)?.['error']);
  const said = textOf(message);
  return said ? (reasonIn(said) ?? `${said} (${shownOf(code)})`) : null;
};

export const geminiFailure = (message: string): string =>
  reasonIn(/^\[API Error: (.*)\]$/s.exec(message)?.[1] ?? '') ?? message;

const readGemini: Reader = (event) => {
  switch (event['type']) {
    case 'message':
      return event['role'] === 'assistant' ? delta(textOf(event['content'])) : [];
    case 'tool_use':
      return [{ kind: 'tool', name: shownOf(event['tool_name'], 'tool'), input: event['parameters'] }];
    case 'error':
      return [{ kind: 'noise', text: shownOf(event['message'], 'error') }];
    case 'result': {
      const said = shownOf(objectOf(event['error'])['message'], 'turn failed');
      const failure = event['status'] === 'error' ? geminiFailure(said) : null;
      return [...used(geminiUsage(event['stats'])), { kind: 'result', failure }];
    }
    default:
      return [];
  }
};
