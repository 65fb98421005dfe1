import { tomlString } from '@halvek/adapters/toml';
import { codexPlan } from '../../cli/headless/codex.ts';
import { type OneShotPlan, probeVersion } from '../../cli/headless/plan.ts';
import { isLoggedIn } from '../../cli/logins.ts';
import { findCodexRollout } from '../../cli/sessionFiles.ts';
import { say } from '../../cli/texts.ts';
import { countOf, objectOf } from '../../common/jsonFields.ts';
import { CodexUsageWatcher } from '../../panes/codexWatcher.ts';
import { lastRecords } from '../../panes/lastAnswer.ts';
import {
  type Maestro,
  MAESTRO_DEFAULT_EFFORT,
  type MaestroConfigureOptions,
  type MaestroDetection,
  type MaestroHandle,
  type MaestroStartOptions,
  type MaestroUsage,
  NO_CAPABILITIES,
} from '../contract.ts';
import { detectionOf } from '../probe.ts';
import { createCodexRenderer } from '../render/codex.ts';
import { MCP_WRITE_POLICY } from './codexPolicy.ts';
import { leadTurnByTurn, planOptions } from './lead.ts';
import { tellRequests, type UsageTap } from './oneShot.ts';

export const CODEX_MAESTRO_DEFAULT_EFFORT = MAESTRO_DEFAULT_EFFORT;
/** Calls to MCP servers are put up for approval, and nothing else. */
export const CODEX_MAESTRO_APPROVAL_POLICY =
  'approval_policy={granular={sandbox_approval=false,rules=false,skill_approval=false,request_permissions=false,' +
  'mcp_elicitations=true}}';

/**
 * Its model calls tools from programs, which come back after 30 s, and then every 10 s: each time costs a request with
 * the whole conversation. And it has a tool that asks the user in a window that is not there.
 */
const TOOL_CALLS = `HOW TOOLS WORK IN THIS PROGRAM
- An exec program that waits (pane_wait, pane_wait_any) begins with the line
  // @exec: {"yield_time_ms": 900000}
- Pass on the whole result of a call: what the user writes meanwhile stands in its field userMessages.
- Ask the user by ask_user only: nobody sees a question of request_user_input_async.`;

export class CodexMaestro implements Maestro<OneShotPlan> {
  readonly id = 'codex';
  readonly capabilities = () => NO_CAPABILITIES;
  readonly createRenderer = createCodexRenderer;

  async detect(env: Readonly<Record<string, string>> = {}): Promise<MaestroDetection> {
    return detectionOf({
      version: await probeVersion('codex'),
      isLoggedIn: () => isLoggedIn('codex', env),
      absent: say('notFound', { command: 'codex' }),
      loggedOut: say('codexLoggedOut'),
    });
  }

  configure(options: MaestroConfigureOptions): Promise<OneShotPlan> {
    const overrides = [
      CODEX_MAESTRO_APPROVAL_POLICY,
      'approvals_reviewer="auto_review"',
      `auto_review.policy=${tomlString(MCP_WRITE_POLICY)}`,
      'project_doc_max_bytes=0', // the reviewer could take AGENTS.md for the user's own words
      `model_reasoning_effort=${tomlString(options.effort ?? CODEX_MAESTRO_DEFAULT_EFFORT)}`,
    ];
    const plan = planOptions(options, this.id);
    const args = overrides.flatMap((override) => ['-c', override]);
    return codexPlan({ ...plan, prompt: `${plan.prompt}\n\n${TOOL_CALLS}`, args });
  }

  start(options: MaestroStartOptions, plan: OneShotPlan): Promise<MaestroHandle> {
    return leadTurnByTurn(plan, options, { usageTap: codexUsageTap, isOverloaded: isCodexOverloaded });
  }
}

/** Its session's file says why a turn has ended, which its messages tell in ever other words. */
export const isCodexOverloaded = async (_code: number, threadId: string): Promise<boolean> => {
  const rollout = findCodexRollout(threadId);
  const records = rollout ? await lastRecords(rollout) : [];
  const end = records.map(({ payload }) => objectOf(payload)).findLast(({ type }) => type === 'task_complete');
  const why = objectOf(end?.['error'])['codex_error_info'];
  if (why === 'server_overloaded' || why === 'internal_server_error') return true;
  return Object.values(objectOf(why)).some((details) => countOf(objectOf(details)['http_status_code']) >= 500);
};

/** Tells of each request of one process. */
const codexUsageTap = (threadId: string, sinceMs: number, emit: (usage: MaestroUsage | null) => void): UsageTap => {
  const watcher = new CodexUsageWatcher('maestro', '', '', () => {}, {
    sessionId: threadId,
    onBound: () => emit(null),
    onRequest: tellRequests(sinceMs, emit),
  });
  watcher.start();
  return watcher;
};
