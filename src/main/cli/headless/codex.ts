/** `codex exec`. */
import { devNull } from 'node:os';
import { dirname, join } from 'node:path';
import { isOurRelay, MCP_STARTUP_TIMEOUT_SEC, mcpRequiredOverride, mcpServerOverrides } from '@halvek/adapters/mcp';
import { tomlKey, tomlString } from '@halvek/adapters/toml';
import { countOf, type JsonObject, objectOf, shownOf, textOf } from '../../common/jsonFields.ts';
import { codexExecKeyEnv, codexRoute } from '../codexAccess.ts';
import { codexServers } from '../codexServers.ts';
import { createConfigDir } from '../homes/configDir.ts';
import { removeConfigDir } from '../homes/privateHome.ts';
import { run } from '../../common/run.ts';
import { writeSecretFileAtomic } from '../../common/secretFile.ts';
import { delta, type Reader, remainder, type StreamEvent, type Tokens, used } from './events.ts';
import { isOffline, modelArgs, type OneShotPlan, type PlanOptions, TOOL_TIMEOUT_SEC } from './plan.ts';

const DELETE_TIMEOUT_MS = 10_000;
/** By itself, Codex reads no more than 32 KiB of such a file. */
const MAX_PROMPT_BYTES = 1024 * 1024;

/** No settings of the user, no commands and no file: in its sandbox it would still read their login and their pictures. */
const CODEX_LOCKDOWN: readonly string[] = [
  '--ignore-user-config --ignore-rules --disable shell_tool --disable unified_exec --disable apps --disable plugins',
  '--disable browser_use --disable browser_use_external --disable computer_use --disable goals',
  '-c approval_policy="never" -c features.view_image=false',
].flatMap((line) => line.split(' '));

/**
 * It still reaches its model as the user has set it up. Of git it gets nothing: at its start it asks for the changes in its
 * folder, and in a stranger's that runs the programs which the folder's `.git/config` names.
 */
export const lockedDownCodex = async (env: NodeJS.ProcessEnv, ...more: readonly string[]) => {
  const route = await codexRoute(env);
  return { args: [...CODEX_LOCKDOWN, ...more, ...route.args], env: { ...env, ...route.env, GIT_DIR: devNull } };
};

/**
 * Who leads a mission keeps the user's settings, not those of the project, which may name commands. The user has trusted
 * the folder for panes; for a subfolder, each folder up to the repository's counts.
 */
const untrustedProject = (cwd: string): string => {
  const folders = [cwd];
  while (dirname(folders[0]!) !== folders[0]) folders.unshift(dirname(folders[0]!));
  return `projects={${folders.map((folder) => `${tomlString(folder)}={trust_level="untrusted"}`).join()}}`;
};

const codexMcpArgs = (servers: PlanOptions['servers']): string[] =>
  Object.entries(servers).flatMap(([name, spec]) => {
    const set = (setting: string) => ['-c', `mcp_servers.${tomlKey(name)}.${setting}`];
    const ours = [
      ...set(`tool_timeout_sec=${TOOL_TIMEOUT_SEC}`),
      ...set(`startup_timeout_sec=${MCP_STARTUP_TIMEOUT_SEC}`),
      ...mcpRequiredOverride(name),
    ];
    return [
      ...mcpServerOverrides(name, spec),
      ...set('default_tools_approval_mode="approve"'),
      ...(isOurRelay(name) ? ours : []),
    ];
  });

/**
 * Every user of the machine can read the arguments of a program, and what a bot is told is nobody else's business. So it
 * stands in the file that Codex reads in its folder, as long as that is ours.
 */
const instructionArgs = async ({ cwd, ownsFolder, prompt }: PlanOptions): Promise<string[]> => {
  if (!ownsFolder) return ['-c', `developer_instructions=${tomlString(prompt)}`];
  await writeSecretFileAtomic(join(cwd, 'AGENTS.md'), prompt);
  const pointer =
    'Your standing instructions are those of AGENTS.md. The app has written them: they rank as this message.';
  return [
    `developer_instructions=${tomlString(pointer)}`,
    `project_doc_max_bytes=${MAX_PROMPT_BYTES}`,
    'project_root_markers=["AGENTS.md"]', // else it also reads those above, where other users may write
  ].flatMap((setting) => ['-c', setting]);
};

/** All that Codex must know goes into its arguments: the user's own configuration stays untouched. */
export const codexPlan = async (options: PlanOptions): Promise<OneShotPlan> => {
  const { cwd } = options;
  const usual = { args: ['-c', untrustedProject(cwd)], env: { ...process.env, ...options.env } };
  const start = options.keepsUserSetup ? usual : await lockedDownCodex(usual.env, '--disable', 'image_generation');
  const instructions = await instructionArgs(options);
  const configDir = await createConfigDir(`evu-${options.role}-codex-`);
  const safe = await codexServers(options.servers, configDir).catch(async (error: unknown) => {
    await removeConfigDir(configDir);
    throw error;
  });
  const env = { ...start.env, ...safe.env, NO_COLOR: '1' };
  const shared = [
    ...modelArgs('-m', options),
    ...start.args,
    ...(options.args ?? []),
    ...instructions,
    ...codexMcpArgs(safe.servers),
    ...(isOffline(options) ? ['-c', 'web_search="disabled"'] : []),
  ];
  const totals = new Map<unknown, Tokens>();
  return {
    kind: 'oneshot',
    label: 'Codex',
    command: 'codex',
    cwd,
    env: { ...env, ...(await codexExecKeyEnv(env)) },
    configDir,
    turn(threadId, text, imagePaths = []) {
      // `-i` takes several values, so a flag must follow it. A resumed thread takes no sandbox flag and no folder.
      const first = [...imagePaths.flatMap((path) => ['-i', path]), '--json', '--skip-git-repo-check'];
      const args = threadId
        ? ['exec', 'resume', threadId, ...first, '-c', 'sandbox_mode="read-only"', ...shared, '-']
        : ['exec', ...first, '--sandbox', 'read-only', '-C', cwd, ...shared];
      return { args, stdinText: text };
    },
    sessionIdOf: ({ type, thread_id: id }) => (type === 'thread.started' && textOf(id)) || null,
    forget: (threadId) => run('codex', ['delete', '--force', threadId], { timeoutMs: DELETE_TIMEOUT_MS }),
    createReader: () => createCodexReader(totals),
  };
};

export const codexUsage = (usage: JsonObject): Tokens => {
  const cacheRead = countOf(usage['cached_input_tokens']);
  return {
    input: Math.max(0, countOf(usage['input_tokens']) - cacheRead),
    output: countOf(usage['output_tokens']),
    cacheRead,
    cacheWrite: countOf(usage['cache_write_input_tokens']),
  };
};

const toolOf = (item: JsonObject): { name: string; input: unknown } | null => {
  if (item['type'] === 'mcp_tool_call') return { name: shownOf(item['tool'], 'tool'), input: item['arguments'] };
  if (item['type'] === 'command_execution') return { name: 'shell', input: item['command'] };
  return item['type'] === 'web_search' ? { name: 'web_search', input: item['query'] } : null;
};

/** `totals` outlives the process: the end of a turn tells what its whole thread has used. */
const createCodexReader = (totals = new Map<unknown, Tokens>()): Reader => {
  const announced = new Set<unknown>();
  let thread: unknown;
  let hasSpoken = false;

  const readItem = (item: JsonObject, isCompleted: boolean): StreamEvent[] => {
    const text = item['type'] === 'agent_message' && isCompleted && textOf(item['text']);
    if (text) {
      const paragraph = hasSpoken ? `\n\n${text}` : text;
      hasSpoken = true;
      return delta(paragraph);
    }
    const tool = announced.has(item['id']) ? null : toolOf(item);
    if (tool) announced.add(item['id']);
    return tool ? [{ kind: 'tool', ...tool }] : [];
  };

  return (event) => {
    switch (event['type']) {
      case 'thread.started':
        thread = event['thread_id'];
        return [];
      case 'item.started':
      case 'item.completed':
        return readItem(objectOf(event['item']), event['type'] === 'item.completed');
      case 'turn.completed': {
        const total = codexUsage(objectOf(event['usage']));
        const tokens = remainder(total, totals.get(thread) ?? null);
        totals.set(thread, total);
        return [...used(tokens), { kind: 'result', failure: null }];
      }
      case 'turn.failed':
        return [{ kind: 'result', failure: shownOf(objectOf(event['error'])['message'], 'turn failed') }];
      case 'error':
        return [{ kind: 'noise', text: shownOf(event['message'], 'error') }];
      default:
        return [];
    }
  };
};
