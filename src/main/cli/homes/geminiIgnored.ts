/** Keeps Gemini CLI from files that git, or a list of its own, ignores. By itself it heeds that only where it starts. */
import { join } from 'node:path';
import { type JsonObject, objectOf, textOf } from '../../common/jsonFields.ts';

/**
 * Runs on its own, from its text, before a tool that reads, and after a search. With 2 as its end the tool does not run, or
 * its result stays hidden, and the model is told what this has written. Git's index is left out, as reading it can start
 * programs.
 */
const refuseIgnored = async (): Promise<void> => {
  const { spawnSync } = await import('node:child_process');
  const { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } =
    await import('node:fs');
  const path = await import('node:path');
  const refuse = (reason: string) => {
    console.error(reason);
    process.exit(2);
  };
  try {
    const [script = '', folder = '', heedsGit, ...lists] = process.argv.slice(1);
    const project = realpathSync(folder);
    const git = (args: string[], cwd = project, input = '') => {
      const safe = ['core.fsmonitor=false', 'safe.bareRepository=explicit', 'safe.directory=*'];
      const options = { cwd, input, encoding: 'utf8', maxBuffer: 1e9 } as const;
      return spawnSync('git', [...safe.flatMap((setting) => ['-c', setting]), ...args], options);
    };

    /**
     * Those of the files that one of the CLI's own lists names. An empty repository is asked, by their names alone: in the
     * project, its `.gitignore` and repositories within it would have a say.
     */
    const listed = (files: string[]): string[] => {
      const found = lists.map((name) => path.join(project, name)).filter((list) => existsSync(list));
      const inside = files.filter((file) => file.startsWith(project + path.sep));
      if (found.length === 0 || inside.length === 0) return [];
      const empty = mkdtempSync(path.join(path.dirname(script), 'ignored-')); // tools run side by side
      const [tree, list] = [path.join(empty, 'tree'), path.join(empty, 'list')];
      for (const folder of ['objects', 'refs', 'tree']) mkdirSync(path.join(empty, folder));
      writeFileSync(path.join(empty, 'HEAD'), 'ref: refs/heads/main\n');
      writeFileSync(list, found.map((each) => readFileSync(each, 'utf8').replace(/^\uFEFF/, '')).join('\n'));
      const heeding = ['-c', `core.excludesFile=${list}`, '-c', 'core.ignoreCase=true']; // the CLI ignores it, too
      const where = [`--git-dir=${empty}`, `--work-tree=${tree}`];
      const names = inside.map((file) => path.relative(project, file)).join('\0');
      const asked = git([...heeding, ...where, 'check-ignore', '--no-index', '-z', '--stdin'], tree, names);
      rmSync(empty, { recursive: true, force: true });
      if (asked.status !== 0 && asked.status !== 1) throw new Error(asked.stderr);
      return asked.stdout.split('\0').flatMap((name) => (name ? path.join(project, name) : []));
    };

    const { hook_event_name: event, tool_input: input, tool_response: response } = JSON.parse(readFileSync(0, 'utf8'));
    if (event === 'AfterTool') {
      const matches: { absolutePath: string; lineNumber: number; line: string }[] =
        response.returnDisplay?.matches ?? [];
      const hidden = new Set(listed([...new Set(matches.map(({ absolutePath }) => realpathSync(absolutePath)))]));
      if (hidden.size === 0) return;
      const rest = matches.filter(({ absolutePath }) => !hidden.has(realpathSync(absolutePath)));
      const lines = rest.map(
        ({ absolutePath, lineNumber, line }) => `${absolutePath}:${lineNumber}: ${line.trimEnd()}`,
      );
      refuse(['Some of these files may not be read. In the others:', ...lines].join('\n'));
    }
    if (heedsGit && input.no_ignore) refuse('Files that git ignores may not be read: search without no_ignore.');
    for (const given of [input.file_path, input.dir_path, input.path].flat()) {
      if (typeof given !== 'string') continue;
      let real = given;
      try {
        real = realpathSync(given);
      } catch {
        continue; // it is not there
      }
      if (heedsGit && git(['check-ignore', '--no-index', '-q', '--', real]).status === 0) {
        refuse('Git ignores this file, so it may not be read.');
      }
      if (listed([real]).includes(real)) refuse(`${lists.join(' or ')} names this file, so it may not be read.`);
    }
  } catch (error) {
    refuse(`Whether this may be read is not known: ${String(error)}`);
  }
};

const SCRIPT = 'ignored.mjs';
const SEARCHES = 'grep_search|search_file_content';
const READING_TOOLS = `read_file|${SEARCHES}`;

export const ignoredScript = (): Record<string, string> => ({ [SCRIPT]: `await (${refuseIgnored.toString()})();\n` });

/** For the shell in which the CLI runs hooks: on Windows it is PowerShell. */
const commandLine = (parts: readonly string[]): string => {
  const [call, quote] = process.platform === 'win32' ? ['& ', "''"] : ['', `'\\''`];
  return call + parts.map((part) => `'${part.replaceAll("'", quote)}'`).join(' ');
};

/** The user's settings for hooks, with ours, unless they let the CLI read such files. */
export const withIgnoredHook = (settings: JsonObject, home: string, project: string): JsonObject => {
  const { context, hooksConfig, hooks } = settings;
  const filtering = objectOf(objectOf(context)['fileFiltering']);
  const heedsGit = filtering['respectGitIgnore'] !== false;
  const lists = [filtering['customIgnoreFilePaths']].flat().flatMap((name) => textOf(name) ?? []);
  if (filtering['respectGeminiIgnore'] !== false) lists.unshift('.geminiignore');
  if (!heedsGit && lists.length === 0) return {};
  const isOff = objectOf(hooksConfig)['enabled'] === false;
  const users = isOff ? {} : objectOf(hooks);
  const command = commandLine([process.execPath, join(home, SCRIPT), project, heedsGit ? 'git' : '', ...lists]);
  const on = (event: string, matcher: string) => ({
    [event]: [users[event] ?? [], { matcher, hooks: [{ type: 'command', name: 'evu-ignored', command }] }].flat(),
  });
  return {
    hooksConfig: { ...objectOf(hooksConfig), enabled: true },
    hooks: { ...users, ...on('BeforeTool', READING_TOOLS), ...on('AfterTool', SEARCHES) },
  };
};
