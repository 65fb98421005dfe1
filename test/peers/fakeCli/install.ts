/** Puts stand-ins for all agent CLIs on a test's PATH, and their login files into its home folder. */
import { chmodSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';

export const FAKE_CLIS = ['claude', 'codex', 'gemini', 'grok', 'cursor-agent', 'agent', 'evu-agent'] as const;
export type FakeCli = (typeof FAKE_CLIS)[number];

/**
 * Writes the starters; `exec` makes the process id and the signals the CLI's own. Answers the PATH with them first.
 * `script` is a scenario of their own, in place of the one that `FAKE_CLI_SCRIPT` names.
 */
export const installFakeClis = (folder: string, names: readonly FakeCli[] = FAKE_CLIS, script?: string): string => {
  mkdirSync(folder, { recursive: true });
  for (const name of names) {
    const starter = join(folder, name);
    writeFileSync(
      starter,
      `#!/bin/sh\n${script ? `export FAKE_CLI_SCRIPT='${script}'\n` : ''}exec '${process.execPath}' '${join(import.meta.dirname, 'start.js')}' ${name} "$@"\n`,
    );
    chmodSync(starter, 0o755);
  }
  return `${folder}${delimiter}${process.env.PATH}`;
};

export const FAKE_EMAIL = 'dev@example.com';

/** A token that anyone can read and nobody can trust. */
const jwt = (payload: object) =>
  ['{"alg":"none"}', JSON.stringify(payload), 'sign'].map((part) => Buffer.from(part).toString('base64url')).join('.');

type Files = Record<string, object | string>;
type LoginState =
  | 'in'
  | 'out'
  | 'wizard' // logged in, but the first start was never finished; only Claude Code has one
  | 'key'; // an API key in place of an account

const LOGINS: Record<Exclude<FakeCli, 'agent'>, Partial<Record<LoginState, Files>>> = {
  claude: {
    in: {
      '.claude/.credentials.json': { claudeAiOauth: { accessToken: 'fake-claude-token', subscriptionType: 'max' } },
      '.claude.json': {
        oauthAccount: { emailAddress: FAKE_EMAIL, organizationType: 'claude_max' },
        hasCompletedOnboarding: true,
        projects: {},
      },
    },
    wizard: { '.claude.json': { oauthAccount: { emailAddress: FAKE_EMAIL } } },
    key: { '.claude.json': { hasCompletedOnboarding: true, customApiKeyResponses: { approved: ['fake'] } } },
  },
  codex: {
    in: {
      '.codex/auth.json': {
        tokens: { id_token: jwt({ email: FAKE_EMAIL, 'https://api.openai.com/auth': { chatgpt_plan_type: 'plus' } }) },
      },
      '.codex/config.toml': 'model = "gpt-6-sol"\n',
    },
    key: { '.codex/auth.json': { OPENAI_API_KEY: 'fake-key' } },
  },
  gemini: {
    in: {
      '.gemini/oauth_creds.json': { id_token: jwt({ email: FAKE_EMAIL }) },
      '.gemini/google_accounts.json': { active: FAKE_EMAIL },
    },
    key: { '.gemini/settings.json': { security: { auth: { selectedType: 'gemini-api-key' } } } },
  },
  grok: {
    in: {
      '.grok/auth.json': {
        'https://accounts.x.ai': {
          key: 'fake-grok-token',
          auth_mode: 'session',
          expires_at: 4_000_000_000,
          user_id: 'user-1',
          email: FAKE_EMAIL,
        },
      },
    },
    key: { '.grok/auth.json': { 'xai::api_key': { key: 'fake-key', auth_mode: 'api_key' } } },
  },
  'cursor-agent': {
    in: {
      '.cursor/cli-config.json': { authInfo: { email: FAKE_EMAIL } },
      '.config/cursor/auth.json': { accessToken: 'fake-cursor-token' },
    },
    key: { '.config/cursor/auth.json': { apiKey: 'fake-key' } },
  },
  'evu-agent': {
    in: { '.evu-agent/auth.json': { agentKey: 'fake-key', deviceId: 'device-1', gatewayUrl: 'http://127.0.0.1:1' } },
  },
};

/** Leaves the CLI in that state, whatever it was before. */
export const fakeLogin = (home: string, name: Exclude<FakeCli, 'agent'>, state: LoginState = 'in'): void => {
  const files = LOGINS[name];
  for (const path of Object.values(files).flatMap(Object.keys)) rmSync(join(home, path), { force: true });
  if (state === 'out') return;
  if (!files[state]) throw new Error(`${name} has no login state "${state}"`);
  for (const [path, content] of Object.entries(files[state])) {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), typeof content === 'string' ? content : JSON.stringify(content, null, 2));
  }
};
