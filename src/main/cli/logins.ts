/** Who is logged in to the agent CLIs, read from the files that they keep. Nothing here changes a file. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { SPECS } from '@halvek/adapters/specs';
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import { CODEX_AUTH_CLAIM } from '../common/endpoints.ts';
import { codexProviderName } from './codexAccess.ts';
import { geminiLoginMethod, readGeminiSettings } from './geminiConfig.ts';
import { readRegularFile } from './homes/files.ts';
import { say } from './texts.ts';
import { claudeHome, codexHome, userGeminiHome, userGrokHome } from './userHomes.ts';

type Readiness = Pick<CliInfo, 'loggedIn' | 'needsSetup' | 'setupHint' | 'accountLabel'>;

/** Variables that a CLI gets from the app, beside those of the app's own environment. A key can take the place of a login. */
type GivenEnv = Readonly<Record<string, string | undefined>>;

/** For a CLI that is not installed, and for the shell, which has no login. */
export const NOT_APPLICABLE: Readiness = { loggedIn: null, needsSetup: false, setupHint: null, accountLabel: null };

const ready = (accountLabel: string | null = null): Readiness => ({
  loggedIn: true,
  needsSetup: false,
  setupHint: null,
  accountLabel,
});
const loggedOut = (setupHint: string): Readiness => ({
  loggedIn: false,
  needsSetup: true,
  setupHint,
  accountLabel: null,
});

const readyByKey = (given: GivenEnv, name: string): Readiness | null => {
  const source = apiKeySource(given[name], name);
  return source && ready(`API key (${source})`);
};

export const cursorFolders = () => {
  const configFolder = process.env.XDG_CONFIG_HOME?.trim() || join(homedir(), '.config');
  return {
    chosen: process.env.CURSOR_CONFIG_DIR?.trim(),
    usual: [join(configFolder, 'cursor'), join(homedir(), '.cursor')],
  };
};

/** `command` starts the CLI in the person's own terminal. */
const READINESS: { readonly [Id in AdapterId]?: (given: GivenEnv, command: string) => Promise<Readiness> } = {
  async claude(_given, command) {
    const config = await readJson(join(homedir(), '.claude.json'));
    if (!member(config, 'oauthAccount') && !existsSync(join(claudeHome(), '.credentials.json'))) {
      return loggedOut(say('claudeLogin', { command }));
    }
    const found = ready(claudeLabel(config));
    if (member(config, 'hasCompletedOnboarding') === true) return found;
    return { ...found, needsSetup: true, setupHint: say('claudeWizard', { command }) };
  },

  async codex(given, command) {
    const login = await readJson(join(codexHome(), 'auth.json'));
    if (login) return ready(codexLabel(login));
    const provider = await codexProviderName();
    if (provider) return ready(provider);
    return readyByKey(given, 'OPENAI_API_KEY') ?? loggedOut(say('codexLogin', { command }));
  },

  /** `GOOGLE_API_KEY` or a `google_accounts.json` alone are no login: the CLI then ends with 41. */
  async gemini(given, command) {
    const home = userGeminiHome();
    const login = await readJson(join(home, '.gemini/oauth_creds.json'));
    if (login) return ready(filledText(jwtPayload(member(login, 'id_token'))?.email));
    const byKey = readyByKey(given, 'GEMINI_API_KEY');
    if (byKey) return byKey;
    // What belongs to it may lie where we can't look: in the keyring, or in an `.env` that the CLI reads.
    const method = geminiLoginMethod(await readGeminiSettings(home));
    if (method) return ready(method);
    return loggedOut(say('geminiLogin', { command }));
  },

  async grok(given, command) {
    if (existsSync(join(userGrokHome(), 'auth.json'))) return ready();
    return readyByKey(given, 'XAI_API_KEY') ?? loggedOut(say('grokLogin', { command }));
  },

  async cursor(given, command) {
    const { chosen, usual } = cursorFolders();
    for (const folder of chosen ? [chosen] : usual) {
      const email = filledText(member(await readJson(join(folder, 'cli-config.json')), 'authInfo', 'email'));
      if (email) return ready(email);
    }
    for (const folder of chosen ? [chosen, ...usual] : usual) {
      const login = await readJson(join(folder, 'auth.json'));
      if (filledText(member(login, 'accessToken')) || filledText(member(login, 'apiKey'))) return ready();
    }
    return readyByKey(given, 'CURSOR_API_KEY') ?? loggedOut(say('cursorLogin', { command }));
  },
};

/** Whether an installed CLI would work at once, and what the user can do when not: the one answer for all who ask. */
export const readinessFor = async (
  adapter: AdapterId,
  given: GivenEnv = {},
  command: string = SPECS[adapter].bin,
): Promise<Readiness> => (await READINESS[adapter]?.(given, command)) ?? NOT_APPLICABLE;

export const isLoggedIn = async (adapter: AdapterId, given?: GivenEnv): Promise<boolean> =>
  (await readinessFor(adapter, given)).loggedIn === true;

const apiKeySource = (given: string | undefined, name: string): 'settings' | 'env' | null => {
  if (filledText(given)) return 'settings';
  return filledText(process.env[name]) ? 'env' : null;
};

/**
 * Where a login shows as soon as it comes or goes. The CLIs also write other things into their configuration, Claude Code
 * at every turn, so that is left out once it has told of a login.
 */
export const loginFiles = (clis: readonly CliInfo[]): string[] => {
  const isReady = (adapter: AdapterId) => clis.some((cli) => cli.adapter === adapter && isCliUsable(cli));
  const { chosen, usual } = cursorFolders();
  return [
    ...(isReady('claude') ? [] : [join(homedir(), '.claude.json')]),
    ...(isReady('codex') ? [] : [join(codexHome(), 'config.toml')]),
    join(claudeHome(), '.credentials.json'),
    join(codexHome(), 'auth.json'),
    ...['oauth_creds.json', 'settings.json'].map((name) => join(userGeminiHome(), '.gemini', name)),
    join(userGrokHome(), 'auth.json'),
    ...[...usual, ...(chosen ? [chosen] : [])].flatMap((folder) =>
      ['auth.json', 'cli-config.json'].map((name) => join(folder, name)),
    ),
  ];
};

interface ClaudeAccount {
  email: string | null;
  plan: string | null;
  organizationName: string | null;
}

/** From the parsed configuration file of Claude Code. */
export const claudeAccountFrom = (config: unknown): ClaudeAccount => {
  const account = member(config, 'oauthAccount');
  return {
    email: filledText(member(account, 'emailAddress')),
    plan: filledText(member(account, 'organizationType')) ?? filledText(member(account, 'subscriptionType')),
    organizationName: filledText(member(account, 'organizationName')),
  };
};

export const readClaudeAccount = async (home = homedir()): Promise<ClaudeAccount> =>
  claudeAccountFrom(await readJson(join(home, '.claude.json')));

const claudeLabel = (config: unknown) => {
  const { email, plan, organizationName } = claudeAccountFrom(config);
  return accountLabel(email, plan) ?? organizationName;
};

const codexLabel = (login: unknown) => {
  const account = jwtPayload(member(login, 'tokens', 'id_token'));
  const plan = filledText(member(account, CODEX_AUTH_CLAIM, 'chatgpt_plan_type'));
  return accountLabel(filledText(account?.email), plan) ?? (filledText(member(login, 'OPENAI_API_KEY')) && 'API key');
};

const accountLabel = (email: string | null, plan: string | null) => (email && plan ? `${email} · ${plan}` : email);

/** What a JSON Web Token says, unproven: good for labels only. */
export const jwtPayload = (token: unknown): Record<string, unknown> | null => {
  const part = typeof token === 'string' ? token.split('.')[1] : undefined;
  if (!part) return null;
  try {
    const payload: unknown = JSON.parse(Buffer.from(part, 'base64url').toString());
    return typeof payload === 'object' ? (payload as Record<string, unknown> | null) : null;
  } catch {
    return null;
  }
};

/** undefined when the file is missing or damaged: the user may be about to log in. */
export const readJson = async (path: string): Promise<unknown> => {
  try {
    return JSON.parse((await readRegularFile(path)).replace(/^\uFEFF/, '')); // as Windows' editors begin it
  } catch {
    return undefined;
  }
};

/** The value at a path of member names; undefined where it breaks off. */
const member = (value: unknown, ...names: string[]): unknown =>
  names.reduce<unknown>(
    (inner, name) =>
      typeof inner === 'object' && inner !== null ? (inner as Record<string, unknown>)[name] : undefined,
    value,
  );

export const filledText = (value: unknown): string | null => (typeof value === 'string' && value.trim() ? value : null);
