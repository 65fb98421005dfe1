/**
 * `npm start` puts our own tools in front of the PATH, and our own npm settings into the environment. Every pane, agent
 * and git would inherit them, and build the person's project with our Node and by our rules.
 */
import { readFileSync } from 'node:fs';
import { basename, delimiter } from 'node:path';

type Env = NodeJS.ProcessEnv;

/** All that npm may set for a script. */
const MAY_BE_NPMS = /^(npm_.*|INIT_CWD|NODE|COLOR|EDITOR)$/;
/** What npm always sets, and what it takes from our .npmrc. */
const IS_NPMS = new RegExp(
  '^(INIT_CWD|NODE|COLOR|npm_(command|execpath|node_execpath|lifecycle_.*|package_.*|config_(' +
    'cache|global_prefix|globalconfig|init_module|local_prefix|loglevel|node_gyp|noproxy|npm_version|prefix|' +
    'user_agent|userconfig|save_exact|omit_lockfile_registry_resolved)))$',
);

/** `before` is what npm itself was started with; without it, the person's own settings are told by their names. */
export const withoutNpmTraces = (env: Env, before: Env | null): Env => {
  const isTrace = (name: string) =>
    before ? MAY_BE_NPMS.test(name) : IS_NPMS.test(name) || (name === 'EDITOR' && env[name] === 'vi'); // npm's default
  const folders = (env.PATH ?? '').split(delimiter);
  return Object.fromEntries([
    ...Object.entries(env).filter(([name]) => !isTrace(name)),
    ...Object.entries(before ?? {}).filter(([name]) => isTrace(name)),
    // npm adds the tools of this folder and of each above it, and last one of its own.
    ['PATH', folders.slice(folders.findIndex((folder) => basename(folder) === 'node-gyp-bin') + 1).join(delimiter)],
  ]);
};

/** The environment of the npm that runs this script, where the system tells it. A shell may stand in between. */
const environmentOfNpm = (script: string): Env | null => {
  try {
    for (let pid = process.ppid; ;) {
      const entries = readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0');
      if (!entries.includes(`npm_lifecycle_event=${script}`)) {
        return Object.fromEntries(entries.map((entry) => entry.split(/=(.*)/s, 2)));
      }
      pid = Number(/^PPid:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]);
    }
  } catch {
    return null; // not Linux
  }
};

/** Before any program is started. Our own helpers are started by `process.execPath`. */
export const removeNpmTraces = (env: Env): void => {
  if (!env.npm_lifecycle_event) return;
  // Windows spells it "Path", which only the real environment finds by any case.
  const clean = withoutNpmTraces({ ...env, PATH: env.PATH }, environmentOfNpm(env.npm_lifecycle_event));
  for (const name of Object.keys(env)) if (!(name in clean)) delete env[name];
  Object.assign(env, clean);
};
