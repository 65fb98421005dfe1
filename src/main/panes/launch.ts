/** What a CLI needs around it before its terminal is started. */
import { realpath, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { tomlString } from '@halvek/adapters/toml';
import { findTomlTable } from '../cli/tomlScan.ts';
import { inTurn } from '../common/inTurn.ts';

/** Started from the desktop, the app often has no locale: shells then take "é" for keys of their own. */
const withUtf8 = (env: NodeJS.ProcessEnv): NodeJS.ProcessEnv =>
  env.LC_ALL || env.LC_CTYPE || env.LANG
    ? env
    : { ...env, LC_CTYPE: process.platform === 'darwin' ? 'UTF-8' : 'C.UTF-8' };

/** The environment of a pane's program. `extra` wins over everything; an empty value there changes nothing. */
export const buildEnv = (
  overrides: Readonly<Record<string, string>>,
  unset: readonly string[] = [],
  extra: Readonly<Record<string, string>> = {},
): Record<string, string> => {
  const env = { ...withUtf8(process.env), ...overrides };
  for (const name of unset) delete env[name];
  for (const [name, value] of Object.entries(extra)) if (value !== '') env[name] = value;
  return Object.fromEntries(Object.entries(env).filter((entry): entry is [string, string] => entry[1] !== undefined));
};

/** Marks a folder as trusted, so that Claude Code does not begin with a question. */
export const preTrustFolder = (cwd: string, home = homedir()): Promise<void> =>
  changeFile(join(home, '.claude.json'), (text) => {
    const config = parseObject(text);
    if (!config) return text;
    const projects = objectIn(config, 'projects');
    const project = objectIn(projects, cwd);
    if (project.hasTrustDialogAccepted === true) return text;
    project.hasTrustDialogAccepted = true;
    return JSON.stringify(config, null, 2);
  });

/** The same for Codex. An entry that is there stays as it is, also one that refuses the folder. */
export const preTrustCodexFolder = (cwd: string, home = homedir()): Promise<void> =>
  changeFile(join(home, '.codex', 'config.toml'), (text) =>
    findTomlTable(text, ['projects', cwd]) === 'absent'
      ? `${text.replace(/\n+$/, '')}\n\n[projects.${tomlString(cwd)}]\ntrust_level = "trusted"\n`
      : text,
  );

type JsonObject = Record<string, unknown>;

const isObject = (value: unknown): value is JsonObject =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const parseObject = (text: string): JsonObject | undefined => {
  try {
    const value: unknown = JSON.parse(text);
    return isObject(value) ? value : undefined;
  } catch {
    return undefined;
  }
};

const objectIn = (parent: JsonObject, key: string): JsonObject => {
  const present = Object.hasOwn(parent, key) ? parent[key] : undefined;
  if (isObject(present)) return present;
  const created: JsonObject = {};
  // A folder may have any name, also "__proto__".
  Object.defineProperty(parent, key, { value: created, enumerable: true, writable: true, configurable: true });
  return created;
};

/**
 * Rewrites a file of the user in one step, if it is there at all. Panes that are opened together take turns: each would
 * read the file before the others have written it.
 */
const changeFile = (path: string, change: (text: string) => string): Promise<void> =>
  inTurn(path, async () => {
    let target: string;
    try {
      target = await realpath(path); // a link stays a link
    } catch {
      return; // never created by us
    }
    const text = await readFile(target, 'utf8');
    const changed = change(text);
    if (changed === text) return;
    const temporary = `${target}.evu-tmp`;
    await rm(temporary, { force: true }); // left by a crash, perhaps with other rights
    try {
      await writeFile(temporary, changed, { mode: 0o600, flag: 'wx' });
      await rename(temporary, target);
    } catch (error) {
      await rm(temporary, { force: true });
      throw error;
    }
  });
