/** What the user has set for Gemini CLI. Nothing here changes a file. */
import { dirname, isAbsolute, join, relative, sep } from 'node:path';
import { parse, type ParseError } from 'jsonc-parser';
import { isObject, type JsonObject, objectOf, textOf } from '../common/jsonFields.ts';
import { readRegularFile } from './homes/files.ts';
import { realFolder } from './sessionFiles.ts';
import { userGeminiHome } from './userHomes.ts';

/** Gemini CLI's JSON files may hold comments. null for a damaged one. */
export const parseGeminiJson = (text: string): JsonObject | null => {
  const errors: ParseError[] = [];
  const value: unknown = parse(text.trim() || '{}', errors);
  return errors.length === 0 && isObject(value) ? value : null;
};

/** Empty when there is no such file. */
const readGeminiJson = async (path: string): Promise<JsonObject | null> => parseGeminiJson(await readRegularFile(path));

export const readGeminiSettings = (home: string): Promise<JsonObject | null> =>
  readGeminiJson(join(home, '.gemini', 'settings.json'));

export const geminiLoginMethod = (settings: JsonObject | null): string | undefined =>
  textOf(objectOf(objectOf(settings?.['security'])['auth'])['selectedType']) || undefined;

/** There is a key, but no way to log in was chosen: a pane would ask for one, and then show the key in clear. */
export const hasOnlyGeminiKey = async (env: NodeJS.ProcessEnv): Promise<boolean> =>
  Boolean(env.GEMINI_API_KEY) && !geminiLoginMethod(await readGeminiSettings(userGeminiHome(env)));

/**
 * In a folder that it doesn't trust, a pane asks and a run without a terminal exits with 55. Older versions would refuse
 * the flag for this. A folder that the user has refused stays refused.
 */
export const geminiTrustEnv = async (cwd: string, env: NodeJS.ProcessEnv): Promise<Record<string, string>> => {
  if (env.GEMINI_CLI_TRUST_WORKSPACE) return {};
  const file = env.GEMINI_CLI_TRUSTED_FOLDERS_PATH || join(userGeminiHome(env), '.gemini', 'trustedFolders.json');
  const folder = realFolder(cwd);
  // As in the CLI, the longest rule that covers the folder decides.
  const [rule] = Object.entries((await readGeminiJson(file)) ?? {})
    .filter(([path, level]) => holds(realFolder(level === 'TRUST_PARENT' ? dirname(path) : path), folder))
    .toSorted(([a], [b]) => b.length - a.length);
  return rule?.[1] === 'DO_NOT_TRUST' ? {} : { GEMINI_CLI_TRUST_WORKSPACE: 'true' };
};

const holds = (outer: string, inner: string) => {
  const way = relative(outer, inner);
  return way.split(sep)[0] !== '..' && !isAbsolute(way);
};
