import { run } from '../../common/run.ts';
import { parseObject } from '../../common/jsonFields.ts';
import type { TeachModel } from './compile.ts';

const TEACH_COMPILE_TIMEOUT_MS = 90_000;
const MAX_OUTPUT_BYTES = 200_000;

/** Claude Code, once and without any tool: what it reads was written by web pages. */
export const claudeCliModel =
  ({ cwd, env }: { cwd: string; env?: NodeJS.ProcessEnv }): TeachModel =>
  async (system, user, signal) => {
    const args = ['-p', '--output-format', 'json', '--model', 'sonnet', '--tools', '', '--strict-mcp-config'];
    const { ok, stdout } = await run('claude', [...args, '--no-session-persistence', '--system-prompt', system], {
      cwd,
      env: { ...(env ?? process.env), CLAUDE_CODE_CHILD_SESSION: undefined },
      input: user,
      timeoutMs: TEACH_COMPILE_TIMEOUT_MS,
      maxOutputBytes: MAX_OUTPUT_BYTES,
      signal,
    });
    const answer = ok ? parseObject(stdout) : null;
    return typeof answer?.result === 'string' && answer.is_error !== true ? answer.result : null;
  };
