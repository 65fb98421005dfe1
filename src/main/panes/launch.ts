/** What a CLI needs around it before its terminal is started. */
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { tomlString } from '@halvek/adapters/toml';
import { run } from '../common/run.ts';
import { findTomlTable } from '../cli/tomlScan.ts';
import { codexHome } from '../cli/userHomes.ts';
import { changeFile } from '../common/changeFile.ts';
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
  // An app that is started there would take our file for its own, and put its update in our place.
  const ofAppImage = env.APPIMAGE ? ['APPIMAGE', 'APPDIR'] : [];
  for (const name of [...ofAppImage, ...unset]) delete env[name];
  for (const [name, value] of Object.entries(extra)) if (value !== '') env[name] = value;
  return Object.fromEntries(Object.entries(env).filter((entry): entry is [string, string] => entry[1] !== undefined));
};

export const preTrustFolder = (cwd: string, home = homedir()): Promise<void> => {
  const path = join(home, '.claude.json');
  return underLock(`${path}.lock`, () =>
    changeFile(path, (text) => {
      const config = parseObject(text);
      if (!config) return text;
      const project = objectIn(objectIn(config, 'projects'), cwd);
      if (project.hasTrustDialogAccepted === true) return text;
      project.hasTrustDialogAccepted = true;
      return JSON.stringify(config, null, 2);
    }),
  );
};

const LOCK_TRIES = 120;
const LOCK_RETRY_MS = 25;

/**
 * Every running Claude Code rewrites its file while it holds this folder. Without it, a maestro that had just started
 * wrote over our change in two tries of three. One that stays for 3 s was left by a killed process.
 */
const underLock = (lock: string, work: () => Promise<void>): Promise<void> =>
  inTurn(lock, async () => {
    const take = () => mkdir(lock).catch(({ code }: NodeJS.ErrnoException) => code);
    let refusal = await take();
    for (let tries = 1; refusal === 'EEXIST' && tries < LOCK_TRIES; tries++)
      refusal = await sleep(LOCK_RETRY_MS).then(take);
    try {
      await work();
    } finally {
      if (!refusal) await rm(lock, { recursive: true, force: true });
    }
  });

/** An entry that is there stays as it is, also one that refuses the folder. */
export const preTrustCodexFolder = async (cwd: string, ownFolder = codexHome()): Promise<void> => {
  const path = join(ownFolder, 'config.toml');
  // `codex login` makes the folder, but not this file. Mostly it is there already.
  await writeFile(path, '', { flag: 'wx', mode: 0o600 }).catch(() => {});
  await changeFile(path, (text) =>
    findTomlTable(text, ['projects', cwd]) === 'absent'
      ? `${text.replace(/\n+$/, '')}\n\n[projects.${tomlString(cwd)}]\ntrust_level = "trusted"\n`
      : text,
  );
};

/** Who commits, whose repositories git works in, which files it passes over, and how it stores them, such as pictures by Git LFS. */
const SETTINGS_FOR_COMMITS =
  '^(user\\.(name|email)|safe\\.directory|filter\\..*|core\\.(autocrlf|eol|excludesfile|attributesfile))$';

/**
 * The shell of Gemini CLI hides git's configuration but for the repository's own. Without an author no commit could be made, and
 * without the filter of Git LFS, pictures were committed whole: to everyone else they then look changed, so nothing could be merged.
 */
export const gitEnv = async (cwd: string, env: NodeJS.ProcessEnv): Promise<Record<string, string>> => {
  const found: Record<string, string> = {};
  const args = ['-C', cwd, 'config', '-z', '--show-scope', '--get-regexp', SETTINGS_FOR_COMMITS];
  const { ok, stdout } = await run('git', args, { timeoutMs: 5000 });
  const settings = [...(ok ? stdout : '').matchAll(/(\w+)\0([^\n\0]+)(?:\n([^\0]*))?\0/g)].map(
    ([, scope, key, value = 'true']) => ({ scope: scope!, key: key!, value }),
  );
  for (const { key, value } of settings) {
    const field = /^user\.(.*)$/.exec(key)?.[1];
    for (const role of field ? ['AUTHOR', 'COMMITTER'] : []) {
      const name = `GIT_${role}_${field!.toUpperCase()}`;
      if (value.trim() && !env[name]) found[name] = value.trim();
    }
  }
  // Git lets no repository say of itself that it is safe, and would take ours for the person's own word.
  const isOwnWord = ({ scope, key }: (typeof settings)[number]) =>
    key === 'safe.directory' && /^(local|worktree)$/.test(scope);
  const added = settings.filter((setting) => !setting.key.startsWith('user.') && !isOwnWord(setting));
  const first = Number(env.GIT_CONFIG_COUNT) || 0;
  const count = String(first + added.length);
  for (const [index, { key, value }] of added.entries()) {
    found[`GIT_CONFIG_KEY_${first + index}`] = key;
    // The shell adds settings after ours. By its place for hooks, Git LFS would put its own among the project's files.
    const isCommand = /^filter\..*\.(clean|smudge|process)$/.test(key) && value;
    found[`GIT_CONFIG_VALUE_${first + index}`] = isCommand ? `export GIT_CONFIG_COUNT=${count}; ${value}` : value;
    found.GIT_CONFIG_COUNT = count;
  }
  return found;
};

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
