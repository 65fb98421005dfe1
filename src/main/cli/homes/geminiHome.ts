import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isOurRelay, MCP_TOOL_TIMEOUT_SEC, mcpServerForGemini, type McpServerSpec } from '@halvek/adapters/mcp';
import { objectOf } from '../../common/jsonFields.ts';
import { hasOnlyGeminiKey, readGeminiSettings } from '../geminiConfig.ts';
import { userGeminiHome } from '../userHomes.ts';
import { jsonText } from './configDir.ts';
import { linkOrSkip } from './files.ts';
import { ignoredScript, withIgnoredHook } from './geminiIgnored.ts';
import { type Stamp, stampOf } from './marker.ts';
import { createPrivateHome, type HomePlace, type PrivateHome, warn } from './privateHome.ts';

interface GeminiHomeOptions extends HomePlace {
  /**
   * For a run that starts in `EMPTY_FOLDER` and only reads this one: where the CLI starts, it takes settings that name
   * commands, and runs them at once.
   */
  project?: string;
  /** The CLI's own list of what lies there has also what git ignores: it heeds that only where it starts. */
  hidesTree?: boolean;
  servers: Readonly<Record<string, McpServerSpec>>;
  /** Whether their tools run without a question. */
  trustServers?: boolean;
  /** The user's own servers stay off. */
  onlyTheseServers?: boolean;
  /** Tools of the CLI's own that this run must not have. */
  excludedTools?: readonly string[];
  /** Further files of the run, by their name in the home. */
  files?: Readonly<Record<string, string>>;
  /** What the CLI will be started with. */
  env: NodeJS.ProcessEnv;
}

export const EMPTY_FOLDER = 'start';
const SETTINGS = 'settings.json';
/** Sessions lie in these. Those of a pane must outlive it for `--resume`. */
const SESSION_FOLDERS = ['tmp', 'history'];
/** What the CLI reads in the home beside its own folder: skills and variables. */
const BESIDE = ['.agents', '.env'];

/**
 * A folder for `GEMINI_CLI_HOME`, with the user's settings and ours in one file. The CLI's other way to a second file of
 * settings is open only to root.
 */
export const prepareGeminiHome = (options: GeminiHomeOptions): Promise<PrivateHome> => {
  const { env, files, project, log = warn } = options;
  const realHome = userGeminiHome(env);
  const real = join(realHome, '.gemini');
  return createPrivateHome('gemini', options, async (dir) => {
    await mkdir(join(dir, '.gemini'), { mode: 0o700 });
    if (project) await mkdir(join(dir, EMPTY_FOLDER));
    // In a home that can't be written to, the sessions last as long as the run.
    else for (const name of SESSION_FOLDERS) await mkdir(join(real, name), { recursive: true }).catch(() => {});
    const ownEntries = [SETTINGS, ...(project ? SESSION_FOLDERS : [])];
    const stamps = new Map<string, Stamp | null>();
    for (const name of await readdir(real).catch((): string[] => [])) {
      if (ownEntries.includes(name)) continue;
      stamps.set(name, await stampOf(join(real, name)));
      await linkOrSkip(join(real, name), join(dir, '.gemini', name), log);
    }
    for (const name of BESIDE) {
      if (await stampOf(join(realHome, name))) await linkOrSkip(join(realHome, name), join(dir, name), log);
    }
    // Without one, the CLI looks for it in the folders above, where any user of the machine may put one.
    const scripts = project ? ignoredScript() : {};
    const variables: Record<string, string> = (await stampOf(join(dir, '.env'))) ? {} : { '.env': '' };
    const settings = jsonText(await settingsFor(options, realHome, dir));
    return {
      // The CLI rebuilds its list of projects from the sessions' folders; each run's own would only be a conflict.
      levels: [
        {
          priv: '.gemini',
          real,
          prefix: '',
          skip: ['projects.json', ...(project ? ownEntries : [])],
          ...(!project && { settings: SETTINGS }),
        },
      ],
      stamps,
      files: {
        ...files,
        ...scripts,
        ...variables,
        [`.gemini/${SETTINGS}`]: settings,
        ...(!project && { [SETTINGS]: settings }),
      },
      env: { GEMINI_CLI_HOME: dir },
    };
  });
};

const settingsFor = async (options: GeminiHomeOptions, realHome: string, dir: string) => {
  const { project, servers, trustServers, excludedTools, env, log = warn } = options;
  const found = await readGeminiSettings(realHome);
  if (!found) log(`[gemini] the settings in ${realHome} are not valid JSON; this run gets only Evu's`);
  const settings = { ...found };

  const ours = Object.entries(servers).map(([name, spec]) => [
    name,
    mcpServerForGemini(spec, {
      ...(trustServers && { trust: true }),
      ...(isOurRelay(name) && { timeout: MCP_TOOL_TIMEOUT_SEC * 1000 }),
    }),
  ]);
  settings['mcpServers'] = { ...objectOf(settings['mcpServers']), ...Object.fromEntries(ours) };
  if (options.onlyTheseServers) settings['mcp'] = { ...objectOf(settings['mcp']), allowed: Object.keys(servers) };
  if (project) {
    const context = objectOf(settings['context']);
    settings['context'] = {
      ...context,
      ...(options.hidesTree && { includeDirectoryTree: false }),
      includeDirectories: [project],
      loadMemoryFromIncludeDirectories: true,
      // Else it also reads a file whose name only contains what stands behind an "@".
      fileFiltering: { ...objectOf(context['fileFiltering']), enableRecursiveFileSearch: false },
    };
    Object.assign(settings, withIgnoredHook(settings, dir, project));
  }
  if (excludedTools) {
    const tools = objectOf(settings['tools']);
    settings['tools'] = { ...tools, exclude: [tools['exclude'] ?? [], excludedTools].flat() };
  }
  if (await hasOnlyGeminiKey(env)) {
    const security = objectOf(settings['security']);
    settings['security'] = { ...security, auth: { ...objectOf(security['auth']), selectedType: 'gemini-api-key' } };
  }
  return settings;
};
