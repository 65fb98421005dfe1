/** How Codex reaches its model: by a login, by a key, or through the gateway that the user has set up for it. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { tomlValue } from '@halvek/adapters/toml';
import { parse } from 'smol-toml';
import { type JsonObject, objectOf, textOf } from '../common/jsonFields.ts';
import { readRegularFile } from './homes/files.ts';
import { say } from './texts.ts';
import { codexHome } from './userHomes.ts';

/** Fails when the file is damaged: Codex itself does not start then either. */
const readConfig = async (env: NodeJS.ProcessEnv): Promise<JsonObject> => {
  const file = join(codexHome(env), 'config.toml');
  try {
    return parse((await readRegularFile(file)).replace(/^\uFEFF/, ''), { integersAsBigInt: 'asNeeded' });
  } catch (error) {
    throw new Error(say('damagedSettings', { file, reason: (error as Error).message.split('\n')[0]! }), {
      cause: error,
    });
  }
};

const ownProvider = ({ model_provider: id, model_providers: tables }: JsonObject) => {
  const name = textOf(id);
  return name && name !== 'openai' ? { id: name, settings: objectOf(objectOf(tables)[name]) } : null;
};

/** The name of the user's own provider, when that needs no login with OpenAI. */
export const codexProviderName = async (env = process.env): Promise<string | null> => {
  const provider = ownProvider(await readConfig(env).catch(() => ({})));
  if (!provider || provider.settings['requires_openai_auth'] === true) return null;
  return textOf(provider.settings['name']) || provider.id;
};

/** The user's configuration when the key is all that there is; else null. A subscription must keep paying. */
const configOfKeyOnly = async (env: NodeJS.ProcessEnv): Promise<JsonObject | null> => {
  if (!env.OPENAI_API_KEY || existsSync(join(codexHome(env), 'auth.json'))) return null;
  const config = await readConfig(env).catch(() => null);
  return !config || ownProvider(config) || config['cli_auth_credentials_store'] === 'keyring' ? null : config;
};

/** Codex ignores `OPENAI_API_KEY`. This makes `codex exec` use that key. */
export const codexExecKeyEnv = async (env: NodeJS.ProcessEnv): Promise<Record<string, string>> =>
  (await configOfKeyOnly(env)) === null ? {} : { CODEX_API_KEY: env.CODEX_API_KEY || env.OPENAI_API_KEY! };

/** A pane ignores that variable too. It gets a provider of its own, which names the variable and not the key. */
export const codexPaneKeyArgs = async (env: NodeJS.ProcessEnv): Promise<string[]> => {
  const config = await configOfKeyOnly(env);
  if (config === null) return [];
  const address = textOf(config['openai_base_url']);
  const provider = { name: 'OpenAI', env_key: 'OPENAI_API_KEY', ...(address && { base_url: address }) };
  return ['-c', 'model_provider="evu"', '-c', `model_providers.evu=${tomlValue(provider)}`];
};

/**
 * For a run without the user's configuration: what that says of where the model is reached. Every user of the machine can
 * read the arguments, so the provider's secrets go into variables.
 */
export const codexRoute = async (env: NodeJS.ProcessEnv): Promise<{ args: string[]; env: Record<string, string> }> => {
  const config = await readConfig(env);
  const { openai_base_url, chatgpt_base_url, model_provider } = config;
  const secrets: Record<string, string> = {};
  const hide = (secret: unknown) => {
    const variable = `EVU_CODEX_SECRET_${Object.keys(secrets).length}`;
    secrets[variable] = String(secret);
    return variable;
  };
  const { id = '', settings = {} } = ownProvider(config) ?? {};
  const { experimental_bearer_token: token, http_headers, env_http_headers, ...provider } = settings;
  const headers = Object.entries(objectOf(http_headers)).map(([name, value]) => [name, hide(value)]);
  Object.assign(
    provider,
    token && !provider['env_key'] && { env_key: hide(token) },
    (headers.length > 0 || env_http_headers) && {
      env_http_headers: { ...Object.fromEntries(headers), ...objectOf(env_http_headers) },
    },
  );
  const model_providers = Object.keys(provider).length > 0 ? { [id]: provider } : undefined;
  const args = Object.entries({ openai_base_url, chatgpt_base_url, model_provider, model_providers }).flatMap(
    ([name, value]) => (value === undefined ? [] : ['-c', `${name}=${tomlValue(value)}`]),
  );
  return { args, env: secrets };
};
