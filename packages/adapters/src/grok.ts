import { CliAdapter, COLOUR_ENV, type AgentCommand, type AgentCommandOptions } from './adapter.ts';

export const GROK_DISABLE_AUTOUPDATER_ENV = 'GROK_DISABLE_AUTOUPDATER';

export class GrokAdapter extends CliAdapter {
  readonly id = 'grok';

  buildCommand(options: AgentCommandOptions): AgentCommand {
    const { model, effort, resumeSessionId, bypassPermissions, mcpAllowServers, mcpEnv } = options;
    const args: string[] = [];
    if (model) args.push('--model', model);
    if (effort) args.push('--reasoning-effort', effort);
    if (resumeSessionId) args.push('--resume', resumeSessionId);
    if (bypassPermissions) args.push('--yolo');
    for (const name of mcpAllowServers ?? []) args.push('--allow', `MCPTool(${name}__*)`);
    return { bin: 'grok', args, env: { ...COLOUR_ENV, [GROK_DISABLE_AUTOUPDATER_ENV]: '1', ...mcpEnv } };
  }
}
