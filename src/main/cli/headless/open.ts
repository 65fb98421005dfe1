import type { BotAdapter } from '@halvek/shared/domain/bot/model';
import { findProgram } from '../cliProcess.ts';
import { claudePlan, evuPlan } from './claude.ts';
import { codexPlan } from './codex.ts';
import { cursorPlan } from './cursor.ts';
import { geminiPlan } from './gemini.ts';
import { grokPlan } from './grok.ts';
import { OneShotSession } from './oneShotSession.ts';
import type { OneShotPlan, PlanOptions, StreamPlan } from './plan.ts';
import { StreamSession } from './streamSession.ts';
import type { Session } from './turn.ts';

const PLANS: Record<BotAdapter, (options: PlanOptions) => Promise<StreamPlan | OneShotPlan>> = {
  claude: (options) => claudePlan({ ...options, args: ['--include-partial-messages', ...(options.args ?? [])] }),
  evu: evuPlan,
  codex: codexPlan,
  gemini: geminiPlan,
  grok: grokPlan,
  cursor: cursorPlan,
};

/** Writes the CLI's private files; a process starts with the first turn. `onOutput` hears all that it prints. */
export const openSession = async (
  adapter: BotAdapter,
  options: PlanOptions,
  onOutput?: (chunk: string) => void,
): Promise<Session> => {
  const plan = await PLANS[adapter](options);
  const common = { program: await findProgram(plan.command), servers: Object.keys(options.servers), onOutput };
  return plan.kind === 'stream' ? new StreamSession({ ...common, plan }) : new OneShotSession({ ...common, plan });
};
