import { CliAdapter, COLOUR_ENV, type AgentCommand, type AgentCommandOptions } from './adapter.ts';
import { CURSOR_BIN } from './specs.ts';

export class CursorAdapter extends CliAdapter {
  readonly id = 'cursor';

  buildCommand({ model, resumeSessionId, bypassPermissions, mcpEnv }: AgentCommandOptions): AgentCommand {
    const args: string[] = [];
    if (model) args.push('--model', model);
    if (resumeSessionId) args.push(`--resume=${resumeSessionId}`);
    if (bypassPermissions) args.push('--force');
    return { bin: CURSOR_BIN, args, env: { ...COLOUR_ENV, ...mcpEnv } };
  }
}
