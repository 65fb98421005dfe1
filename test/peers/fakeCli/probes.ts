/** The short commands by which the app looks at a CLI: its version, models, login and quotas. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { script } from './scenario.ts';

const VERSIONS: Record<string, string> = {
  claude: '2.4.0 (Claude Code)',
  codex: 'codex-cli 0.98.0',
  gemini: '0.31.0',
  grok: 'grok 1.2.0',
  'cursor-agent': '2026.11.02-fake',
  'evu-agent': '0.1.0',
};

const home = (path: string) => join(homedir(), path);
const hasGrokLogin = () =>
  existsSync(process.env.GROK_AUTH_PATH || join(process.env.GROK_HOME || home('.grok'), 'auth.json'));
const hasCursorLogin = () =>
  Boolean(process.env.CURSOR_API_KEY) ||
  existsSync(join(process.env.XDG_CONFIG_HOME || home('.config'), 'cursor/auth.json'));

const codexModels = {
  models: [
    { slug: 'gpt-6-sol', display_name: 'GPT-6-Sol', visibility: 'list', priority: 2, context_window: 400_000 },
    { slug: 'gpt-6-astra', display_name: 'GPT-6-Astra', visibility: 'list', priority: 1, context_window: 400_000 },
    { slug: 'codex-auto-review', visibility: 'hide' },
  ],
};

/** What a command prints; undefined when it is no probe, null when it needs a login that is not there. */
const answerOf = (name: string, args: readonly string[]): string | null | undefined => {
  const command = args.join(' ');
  if (command === '--version') return script.versions?.[name] ?? VERSIONS[name];
  if (command === 'login') return 'Logged in.';
  if (name === 'codex') {
    if (command === 'debug models') return `loading\n${JSON.stringify(codexModels)}`;
    if (args[0] === 'delete') return 'Deleted.';
  }
  if (name === 'grok' && command === 'models') {
    return hasGrokLogin() ? 'Available models:\n  * grok-4.7 (default)\n  - grok-4.6\n' : 'You are not authenticated.';
  }
  if (name === 'cursor-agent' && command === '--list-models') {
    return hasCursorLogin()
      ? 'Available models\n\nauto - Auto (current)\ncomposer-2.5 - Composer 2.5\n\nTip: use --model\n'
      : 'Authentication required.';
  }
  if (name === 'cursor-agent' && command === 'status') return hasCursorLogin() ? 'Logged in.' : null;
  return undefined;
};

/** Answers a probe and ends the process; comes back when the command is none. */
export const answerProbe = async (name: string, args: readonly string[]): Promise<void> => {
  if (name === 'codex' && args[0] === 'app-server') return serveCodexAccount();
  const answer = answerOf(name, args);
  if (answer === undefined) return;
  process.stdout.write(`${answer ?? 'Not logged in.'}\n`, () => process.exit(answer === null ? 1 : 0));
  await new Promise(() => {});
};

const codexResults: Record<string, object> = {
  initialize: { userAgent: 'fake' },
  'account/read': { account: { type: 'chatgpt', email: 'dev@example.com', planType: 'plus' } },
  'account/rateLimits/read': {
    rateLimits: {
      primary: { usedPercent: 12, windowDurationMins: 300, resetsAt: 4_000_000_000 },
      secondary: { usedPercent: 34, windowDurationMins: 10_080, resetsAt: 4_000_100_000 },
      planType: 'plus',
      credits: null,
    },
  },
};

/** Scripts can replace the results, or give none for a method, which then hangs. */
const serveCodexAccount = async () => {
  const results = { ...codexResults, ...(script.codexAccount as typeof codexResults | undefined) };
  for await (const line of createInterface({ input: process.stdin })) {
    const { id, method } = JSON.parse(line) as { id: number; method: string };
    if (results[method]) process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, result: results[method] })}\n`);
  }
  process.exit(0);
};
