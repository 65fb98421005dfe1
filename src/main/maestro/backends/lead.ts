/** Lets a CLI lead a mission, by its plan for a run without a terminal. */
import { modelForBackend } from '@halvek/adapters/maestro';
import type { MaestroBackend } from '@halvek/shared/domain/maestroBackend';
import { findProgram } from '../../cli/cliProcess.ts';
import type { OneShotPlan, PlanOptions, StreamPlan } from '../../cli/headless/plan.ts';
import { releaseConfigDir } from '../../cli/homes/privateHome.ts';
import { buildBrief } from '../brief/brief.ts';
import type { MaestroConfigureOptions, MaestroHandle, MaestroStartOptions } from '../contract.ts';
import { type OneShotSpec, startOneShot } from './oneShot.ts';
import { startStreamCli } from './streamJson.ts';
import { systemPromptFor } from './systemPrompt.ts';

export const planOptions = (options: MaestroConfigureOptions, backend: MaestroBackend): PlanOptions => {
  const [command = '', ...args] = options.mcpServerCmd;
  const speaksLikeClaude = backend === 'claude-code' || backend === 'evu-agent';
  return {
    role: 'maestro',
    prompt: systemPromptFor(options, speaksLikeClaude ? undefined : backend),
    servers: { evu: { command, args, env: options.mcpServerEnv }, ...options.extraMcpServers },
    exampleTool: 'evu__pane_create',
    cwd: options.workspace,
    fileStores: options.fileStores ?? [],
    model: modelForBackend(options, backend),
    env: options.env,
    keepsUserSetup: true,
  };
};

/** The run counts as over only once its private folder is gone: the app may end right after its last run. */
const releaseWhenDone = (run: MaestroHandle, configDir: string): MaestroHandle => ({
  send: (text) => run.send(text),
  hasUnheard: () => run.hasUnheard(),
  takeUnheard: () => run.takeUnheard(),
  isResting: () => run.isResting(),
  heed: () => run.heed(),
  endInput: () => run.endInput(),
  stop: () => run.stop(),
  done: run.done.finally(() => releaseConfigDir(configDir)),
});

export const leadInOneProcess = async (plan: StreamPlan, options: MaestroStartOptions): Promise<MaestroHandle> => {
  const { label, args, cwd, env } = plan;
  const run = startStreamCli({ label, program: await findProgram(plan.command), args, cwd, env }, options);
  return releaseWhenDone(run, plan.configDir);
};

export const leadTurnByTurn = async (
  plan: OneShotPlan,
  options: MaestroStartOptions,
  watch: Pick<OneShotSpec, 'usageTap' | 'isOverloaded'> = {},
): Promise<MaestroHandle> => {
  const { label, cwd, env, turn, sessionIdOf } = plan;
  const beginAnew: OneShotSpec['resume'] = (_sessionId, text) =>
    turn(null, `${buildBrief({ ...options, brief: options.briefAnew(text), resuming: true })}\n\n${text}`);
  const { onOutput, keepAlive } = options;
  const command = await findProgram(plan.command);
  const first = turn(null, buildBrief(options));
  const run = startOneShot({
    label,
    command,
    cwd,
    env,
    ...first,
    sessionIdOf,
    resume: plan.forgets ? beginAnew : turn,
    onOutput,
    keepAlive,
    ...watch,
  });
  return releaseWhenDone(run, plan.configDir);
};
