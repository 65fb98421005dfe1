/** Codex ignores `OPENAI_API_KEY`. These make it use that key, but only without a login: a subscription must keep paying. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { tomlTable } from '@halvek/adapters/toml';
import { readRegularFile } from './homes/files.ts';
import { codexHome } from './userHomes.ts';

/** The user's configuration when the key is all that there is; else null. */
const configOfKeyOnly = async (env: NodeJS.ProcessEnv): Promise<string | null> => {
  if (!env.OPENAI_API_KEY || existsSync(join(codexHome(env), 'auth.json'))) return null;
  const config = await readRegularFile(join(codexHome(env), 'config.toml'));
  const hasOwnProvider = (settingIn(config, 'model_provider') ?? 'openai') !== 'openai';
  const hasLoginInKeyring = settingIn(config, 'cli_auth_credentials_store') === 'keyring';
  return hasOwnProvider || hasLoginInKeyring ? null : config;
};

/** A text that is set before the first table. */
const settingIn = (toml: string, key: string): string | undefined =>
  new RegExp(`^\\s*${key}\\s*=\\s*["'](.*?)["']`, 'm').exec(toml.split(/^\s*\[/m)[0]!)?.[1];

/** What to add to the environment of `codex exec`. */
export const codexExecKeyEnv = async (env: NodeJS.ProcessEnv): Promise<Record<string, string>> =>
  (await configOfKeyOnly(env)) === null ? {} : { CODEX_API_KEY: env.CODEX_API_KEY || env.OPENAI_API_KEY! };

/** A pane ignores that variable too. It gets a provider of its own, which names the variable and not the key. */
export const codexPaneKeyArgs = async (env: NodeJS.ProcessEnv): Promise<string[]> => {
  const config = await configOfKeyOnly(env);
  if (config === null) return [];
  const address = settingIn(config, 'openai_base_url');
  const provider = { name: 'OpenAI', env_key: 'OPENAI_API_KEY', ...(address && { base_url: address }) };
  return ['-c', 'model_provider="evu"', '-c', `model_providers.evu=${tomlTable(provider)}`];
};
