import { existsSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import type { EvuGatewayCredentials } from './evuGateway.ts';
import { writeSecretFileAtomic } from '../common/secretFile.ts';

interface AgentLoginOptions {
  identity: { packaged: boolean; resources: string; userData: string };
  keychain: { get(): Promise<string | null>; set(agentKey: string): Promise<void> };
  /** The configured one; empty when there is none. */
  accessKey: string;
  login: () => Promise<EvuGatewayCredentials | null>;
  env?: NodeJS.ProcessEnv;
  home?: string;
}

/**
 * Our own agent CLI is started in two ways. Its panes get program and login from us; runs without a terminal look for
 * them in the environment and in the home folder. This gives both the same.
 */
export const shareAgentLogin = async (options: AgentLoginOptions): Promise<void> => {
  const { identity, keychain, accessKey, login, env = process.env, home = homedir() } = options;
  if (identity.packaged) {
    const name = process.platform === 'win32' ? 'evu-agent.exe' : 'evu-agent';
    env.EVU_AGENT_BIN ||= path.join(identity.resources, 'evu-agent', name);
  }
  if (accessKey && (await keychain.get()) !== accessKey) {
    await keychain.set(accessKey).catch((error) => console.error('[evu-agent] the access key was not kept:', error));
  }
  const file = path.join(identity.userData, 'evu-agent-login.json');
  rmSync(file, { force: true }); // of a run that was killed
  if (env.EVU_AGENT_AUTH === file) delete env.EVU_AGENT_AUTH; // inherited from the run that has started this one
  if (env.EVU_AGENT_AUTH || existsSync(path.join(home, '.evu-agent/auth.json'))) return;
  const credentials = await login();
  if (!credentials) return;
  await writeSecretFileAtomic(file, JSON.stringify(credentials));
  env.EVU_AGENT_AUTH = file;
  process.once('exit', () => rmSync(file, { force: true }));
};
