import { CliAdapter, COLOUR_ENV, type AgentCommand, type AgentCommandOptions } from './adapter.ts';
import { SPECS } from './specs.ts';

/** Our own agent CLI works with the key that we give it; the user's vendor keys are kept from it. */
export const VENDOR_API_KEY_ENVS = [
  'OPENAI_API_KEY',
  'ANTHROPIC_API_KEY',
  'GEMINI_API_KEY',
  'XAI_API_KEY',
  'CURSOR_API_KEY',
  'CURSOR_AUTH_TOKEN',
] as const;

/** Laid over an environment, it removes the vendor keys: a child process does not get variables that are undefined. */
export const vendorKeysUnset = (): Record<string, undefined> =>
  Object.fromEntries(VENDOR_API_KEY_ENVS.map((name) => [name, undefined]));

export class EvuAgentAdapter extends CliAdapter {
  readonly id = 'evu';

  buildCommand(options: AgentCommandOptions): AgentCommand {
    const { model, resumeSessionId, sessionId, mcpConfigPath, bypassPermissions, binPath } = options;
    const { authFilePath, evuEventsPath } = options;
    const args: string[] = [];
    if (model) args.push('--model', model);
    if (resumeSessionId) args.push('--resume', resumeSessionId);
    else if (sessionId) args.push('--session-id', sessionId);
    if (mcpConfigPath) args.push('--mcp-config', mcpConfigPath);
    if (bypassPermissions) args.push('--auto');
    if (authFilePath) args.push('--auth', authFilePath);
    if (evuEventsPath) args.push('--evu-events', evuEventsPath);
    return {
      bin: binPath || SPECS.evu.bin,
      args,
      env: { ...COLOUR_ENV },
      unsetEnv: [...VENDOR_API_KEY_ENVS, 'OPENCODE_CONFIG'],
    };
  }
}
