import { CliAdapter, COLOUR_ENV, type AgentCommand, type AgentCommandOptions } from './adapter.ts';

/** The warning's default is "No, exit". As an argument, this leaves the user's files as they are. */
const NO_BYPASS_WARNING = JSON.stringify({ skipDangerousModePermissionPrompt: true });

export class ClaudeAdapter extends CliAdapter {
  readonly id = 'claude';

  buildCommand(options: AgentCommandOptions): AgentCommand {
    const { model, effort, resumeSessionId, sessionId, mcpConfigPath, bypassPermissions } = options;
    const args: string[] = [];
    if (model) args.push('--model', model);
    if (resumeSessionId) args.push('--resume', resumeSessionId);
    else if (sessionId) args.push('--session-id', sessionId);
    // Also "medium": the CLI saves each "/effort" as the user's default.
    if (effort) args.push('--effort', effort);
    if (mcpConfigPath) args.push('--mcp-config', mcpConfigPath);
    if (bypassPermissions) args.push('--permission-mode', 'bypassPermissions', '--settings', NO_BYPASS_WARNING);
    return {
      bin: 'claude',
      args,
      // The pane's tokens, costs and status are read from the session log, so it must be written.
      env: { ...COLOUR_ENV, CLAUDE_CODE_FORCE_SESSION_PERSISTENCE: '1' },
      // Inherited when the app itself was started by Claude Code; it would switch that log off.
      unsetEnv: ['CLAUDE_CODE_CHILD_SESSION'],
    };
  }
}
