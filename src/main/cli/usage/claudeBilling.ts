import { homedir } from 'node:os';
import { join } from 'node:path';
import type { ClaudeBilling } from '@halvek/shared/domain/subscriptionUsage';
import { objectOf } from '../../common/jsonFields.ts';
import { readJson } from '../logins.ts';

/** Whether Claude Code runs on an API key, which then comes before any subscription. */
export const detectClaudeBilling = async (home = homedir(), env = process.env): Promise<ClaudeBilling> => {
  const [credentials, config] = await Promise.all(
    ['.claude/.credentials.json', '.claude.json'].map(async (path) => objectOf(await readJson(join(home, path)))),
  );
  const { approved } = objectOf(config!['customApiKeyResponses']);
  const hasApprovedKey = Array.isArray(approved) && approved.length > 0;
  if (env.ANTHROPIC_API_KEY || typeof config!['apiKeyHelper'] === 'string' || hasApprovedKey) return { mode: 'api' };
  const { subscriptionType: plan } = objectOf(credentials!['claudeAiOauth']);
  return typeof plan === 'string' && plan ? { mode: 'subscription', plan } : { mode: 'unknown' };
};
