import { CliAdapter, COLOUR_ENV, type AgentCommand, type AgentCommandOptions } from './adapter.ts';
import { isOurRelay, mcpRequiredOverride, mcpServerOverrides, mcpTimeoutOverrides } from './mcp.ts';
import { tomlString } from './toml.ts';

/** Codex chooses its own session ids, so a new session gets none. */
export class CodexAdapter extends CliAdapter {
  readonly id = 'codex';

  buildCommand(options: AgentCommandOptions): AgentCommand {
    const { resumeSessionId, model, effort, bypassPermissions, mcpServers, mcpEnv } = options;
    const args: string[] = [];
    if (resumeSessionId) args.push('resume', resumeSessionId); // a sub-command: always first
    if (model) args.push('--model', model);
    if (effort) args.push('-c', `model_reasoning_effort=${tomlString(effort)}`);
    if (bypassPermissions) args.push('--dangerously-bypass-approvals-and-sandbox');
    else args.push('-a', 'on-request', '-s', 'workspace-write');
    args.push('-c', 'check_for_update_on_startup=false'); // its notice is a menu, whose default installs
    for (const [name, spec] of Object.entries(mcpServers ?? {})) {
      args.push(...mcpServerOverrides(name, spec), ...mcpTimeoutOverrides(name));
      if (isOurRelay(name)) args.push(...mcpRequiredOverride(name));
    }
    return { bin: 'codex', args, env: { ...COLOUR_ENV, ...mcpEnv } };
  }
}
