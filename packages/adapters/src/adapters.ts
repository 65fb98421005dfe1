/** The list of all adapters. The UI takes names and colours from `specs.ts`, which needs none of this. */
import { AdapterId } from '@halvek/shared/domain/adapter';
import { CliAdapter, type AgentAdapter, type AgentCommand, type AgentCommandOptions } from './adapter.ts';
import { ClaudeAdapter } from './claude.ts';
import { CodexAdapter } from './codex.ts';
import { CursorAdapter } from './cursor.ts';
import { EvuAgentAdapter } from './evuAgent.ts';
import { GeminiAdapter } from './gemini.ts';
import { GrokAdapter } from './grok.ts';
import { SPECS } from './specs.ts';

export const REAL_AGENT_ADAPTERS: { readonly [Id in AdapterId]?: AgentAdapter } = {
  claude: new ClaudeAdapter(),
  codex: new CodexAdapter(),
  gemini: new GeminiAdapter(),
  grok: new GrokAdapter(),
  cursor: new CursorAdapter(),
  evu: new EvuAgentAdapter(),
};

/** Starts the bare program of a pane kind. Plain shells run through it. */
export class MockAdapter extends CliAdapter {
  readonly id: AdapterId;

  constructor(id: AdapterId) {
    super();
    this.id = id;
  }

  override async detect() {
    return { installed: true, version: 'mock', loggedIn: true };
  }

  buildCommand({ cwd }: AgentCommandOptions): AgentCommand {
    const onWindows = process.platform === 'win32';
    return {
      bin: this.id === 'shell' && onWindows ? 'powershell.exe' : SPECS[this.id].bin,
      args: [],
      env: cwd === undefined ? {} : { EVU_CWD: cwd },
    };
  }

  override listModels(): string[] {
    return [...SPECS[this.id].models];
  }
}

export const mockAdapters = Object.fromEntries(AdapterId.options.map((id) => [id, new MockAdapter(id)])) as Readonly<
  Record<AdapterId, AgentAdapter>
>;

export const adapterFor = (id: AdapterId): AgentAdapter => REAL_AGENT_ADAPTERS[id] ?? mockAdapters[id];
