import { claudePlan } from '../../cli/headless/claude.ts';
import { type StreamPlan, VERSION_PROBE_MS } from '../../cli/headless/plan.ts';
import { run } from '../../common/run.ts';
import {
  type Maestro,
  type MaestroConfigureOptions,
  type MaestroDetection,
  type MaestroHandle,
  type MaestroStartOptions,
  NO_CAPABILITIES,
} from '../contract.ts';
import { createClaudeRenderer } from '../render/claude.ts';
import { say } from '../texts.ts';
import { leadInOneProcess, planOptions } from './lead.ts';

/**
 * A maestro plans and delegates; only the panes' agents change the project. `EnterWorktree` makes a branch in it. The last
 * three work past the panes, and each request would carry 3000 tokens for them.
 */
const DENIED_TOOLS = [
  'Write',
  'Edit',
  'NotebookEdit',
  'Bash',
  'EnterWorktree',
  'Workflow',
  'ScheduleWakeup',
  'ReportFindings',
];

export class ClaudeCodeMaestro implements Maestro<StreamPlan> {
  readonly id = 'claude-code';
  readonly capabilities = () => NO_CAPABILITIES;
  readonly createRenderer = createClaudeRenderer;

  /** A login is not asked for: with `ANTHROPIC_API_KEY` alone, it runs here, and only a pane would have to log in. */
  async detect(): Promise<MaestroDetection> {
    const { ended, ok, code, stdout } = await run('claude', ['--version'], { timeoutMs: VERSION_PROBE_MS });
    if (ok) return { installed: true, version: stdout.trim(), ready: true };
    const reason = ended === 'notStarted' ? say('claudeNotFound') : say('claudeFailed', { code });
    return { installed: false, ready: false, reason };
  }

  configure(options: MaestroConfigureOptions): Promise<StreamPlan> {
    const args = options.effort ? ['--effort', options.effort] : [];
    args.push('--include-partial-messages'); // they tell the output of each response, and so the costs of a long turn
    return claudePlan({ ...planOptions(options, this.id), deniedTools: DENIED_TOOLS, args });
  }

  start(options: MaestroStartOptions, plan: StreamPlan): Promise<MaestroHandle> {
    return leadInOneProcess(plan, options);
  }
}
