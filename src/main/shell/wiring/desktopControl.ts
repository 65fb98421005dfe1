import type { BotSeams } from '../../bots/contract.ts';
import { lazy } from '../../common/lazy.ts';
import { botDesktopTools } from '../../desktopControl/bots/tools.ts';
import type { DesktopControlOptions } from '../../desktopControl/create.ts';
import type { McpBridge } from '../../mcp/bridge.ts';

type WiringOptions = DesktopControlOptions & { bridge: () => McpBridge; hasDecisions: () => boolean };

/** The computer's own mouse, keyboard and screen. Nothing is loaded or looked for before the first call. */
export const wireDesktopControl = (options: WiringOptions) => {
  const { state, bridge, hasDecisions } = options;
  const control = lazy(async () => {
    const { createDesktopControl } = await import('../../desktopControl/create.ts');
    try {
      return createDesktopControl(options);
    } catch (error) {
      console.error(`[desktop] no desktop control: ${(error as Error).message}`);
      return null;
    }
  });
  const service = async () => (await control())?.service ?? null;
  const desktopServer: NonNullable<BotSeams['desktopServer']> = (bot) => {
    if (!state.getSettings().botsDesktopControl) return null;
    const [command, ...args] = bridge().serverCommandForDesktop(bot.id);
    return { command: command!, args, env: bridge().serverEnv() };
  };
  return {
    service,
    desktopServer,
    tools: () => botDesktopTools(async (...call) => (await control())?.admit(...call) ?? null, hasDecisions),
    listWindows: async () => {
      const listed = await (await service())?.windows();
      return listed?.ok ? listed.windows : [];
    },
    stop: () => control.ifMade()?.stop(),
  };
};
