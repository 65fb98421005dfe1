/** Keeps Gemini CLI from files that git ignores. By itself it heeds that only where it starts. */
import { join } from 'node:path';
import { type JsonObject, objectOf } from '../../common/jsonFields.ts';

/**
 * Runs on its own, from its text, before a tool that reads. With 2 as its end the tool does not run, and the model is told
 * what it has written. Git's index is left out, as reading it can start programs.
 */
const refuseIgnored = async (): Promise<void> => {
  const { spawnSync } = await import('node:child_process');
  const { readFileSync, realpathSync } = await import('node:fs');
  const refuse = (reason: string) => {
    console.error(reason);
    process.exit(2);
  };
  try {
    const [project = ''] = process.argv.slice(2);
    const { tool_input: input } = JSON.parse(readFileSync(0, 'utf8'));
    if (input.no_ignore) refuse('Files that git ignores may not be read: search without no_ignore.');
    for (const given of [input.file_path, input.dir_path, input.path].flat()) {
      if (typeof given !== 'string') continue;
      let real = given;
      try {
        real = realpathSync(given);
      } catch {
        continue; // it is not there
      }
      const safe = ['core.fsmonitor=false', 'safe.bareRepository=explicit', 'safe.directory=*'];
      const args = ['-C', project, ...safe.flatMap((setting) => ['-c', setting]), 'check-ignore', '--no-index', '-q'];
      if (spawnSync('git', [...args, '--', real]).status === 0) refuse('Git ignores this file, so it may not be read.');
    }
  } catch (error) {
    refuse(`Whether git ignores this is not known: ${String(error)}`);
  }
};

const SCRIPT = 'ignored.mjs';
const READING_TOOLS = 'read_file|grep_search|search_file_content';

export const ignoredScript = (): Record<string, string> => ({ [SCRIPT]: `await (${refuseIgnored.toString()})();\n` });

/** For the shell in which the CLI runs hooks: on Windows it is PowerShell. */
const commandLine = (parts: readonly string[]): string => {
  const [call, quote] = process.platform === 'win32' ? ['& ', "''"] : ['', `'\\''`];
  return call + parts.map((part) => `'${part.replaceAll("'", quote)}'`).join(' ');
};

/** The user's settings for hooks, with ours, unless he lets the CLI read such files. */
export const withIgnoredHook = (settings: JsonObject, home: string, project: string): JsonObject => {
  const { context, hooksConfig, hooks } = settings;
  if (objectOf(objectOf(context)['fileFiltering'])['respectGitIgnore'] === false) return {};
  const isOff = objectOf(hooksConfig)['enabled'] === false;
  const users = isOff ? {} : objectOf(hooks);
  const parts = [process.execPath, join(home, SCRIPT), project];
  const ours = {
    matcher: READING_TOOLS,
    hooks: [{ type: 'command', name: 'evu-ignored', command: commandLine(parts) }],
  };
  return {
    hooksConfig: { ...objectOf(hooksConfig), enabled: true },
    hooks: { ...users, BeforeTool: [users['BeforeTool'] ?? [], ours].flat() },
  };
};
