import type { BotRuns } from '../../bots/contract.ts';
import type { CreateBotsOptions } from '../../bots/create.ts';
import { failInterrupted } from '../../bots/delegation/interrupted.ts';
import { botHandlers } from '../../bots/handlers.ts';
import { botTools } from '../../bots/tools.ts';
import { notingSteps } from '../../bots/turns/steps.ts';
import { lazy } from '../../common/lazy.ts';

/** Chat agents that the person builds. Nothing of them runs, or is loaded, before the first message. */
export const wireBots = (options: CreateBotsOptions) => {
  const { state } = options;
  failInterrupted(state.bots);
  let isStopped = false;
  const service = lazy(async () => {
    const made = await (await import('../../bots/create.ts')).createBotService(options);
    if (isStopped) await made.shutdown();
    return made;
  });
  const bots: BotRuns = {
    liveTurn: (botId) => service.ifMade()?.liveTurn(botId) ?? null,
    conversationOf: (botId) => service.ifMade()?.conversationOf(botId) ?? null,
    send: async (message) => (await service()).send(message),
    runEnding: async (runId) => (await service()).runEnding(runId),
    cancel: (runId) => service.ifMade()?.cancel(runId) ?? { runId, canceled: false },
    activeRuns: () => service.ifMade()?.activeRuns() ?? [],
  };
  return {
    ...bots,
    handlers: botHandlers(state.bots, service),
    tools: () => botTools(state, () => service.ifMade()),
    notingSteps: notingSteps(state.bots, bots.liveTurn),
    imageHost: () => service.ifMade()?.imageHost ?? null,
    /** Cancels at once, so that the state's last save has the hops' ends. */
    stop: () => {
      isStopped = true;
      return service.ifMade()?.shutdown();
    },
  };
};
