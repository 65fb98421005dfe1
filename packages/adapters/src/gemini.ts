import { CliAdapter, COLOUR_ENV, type AgentCommand, type AgentCommandOptions } from './adapter.ts';

/** Names a settings file that is read before the user's own: the only way to give a single run its MCP servers. */
export const GEMINI_SYSTEM_SETTINGS_ENV = 'GEMINI_CLI_SYSTEM_SETTINGS_PATH';

export class GeminiAdapter extends CliAdapter {
  readonly id = 'gemini';

  buildCommand({ model, bypassPermissions, settingsPath }: AgentCommandOptions): AgentCommand {
    const args: string[] = [];
    if (model) args.push('--model', model);
    if (bypassPermissions) args.push('--approval-mode', 'yolo');
    return {
      bin: 'gemini',
      args,
      env: { ...COLOUR_ENV, ...(settingsPath ? { [GEMINI_SYSTEM_SETTINGS_ENV]: settingsPath } : {}) },
    };
  }
}
