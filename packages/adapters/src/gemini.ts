import { CliAdapter, COLOUR_ENV, type AgentCommand, type AgentCommandOptions } from './adapter.ts';

export class GeminiAdapter extends CliAdapter {
  readonly id = 'gemini';

  buildCommand({ model, bypassPermissions, mcpEnv }: AgentCommandOptions): AgentCommand {
    const args: string[] = [];
    if (model) args.push('--model', model);
    if (bypassPermissions) args.push('--approval-mode', 'yolo');
    return { bin: 'gemini', args, env: { ...COLOUR_ENV, ...mcpEnv } };
  }
}
