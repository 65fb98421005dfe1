/** Which models a mission or a squad may use, and whether this machine can run them. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import { toggled } from '@halvek/shared/values';

/** The mission's own pool begins as a copy of the squad's. Emptied, it stands for the squad's again. */
export const toggleReleased = (missionPool: readonly string[], squadPool: readonly string[], model: string) =>
  toggled(missionPool.length > 0 ? missionPool : squadPool, model);

/** The models of the agents, without those that the pool no longer has. An empty pool restricts nothing. */
export const withinPool = (agentModels: Readonly<Record<string, string>>, pool: readonly string[]) =>
  Object.fromEntries(Object.entries(agentModels).filter(([, model]) => pool.length === 0 || pool.includes(model)));

/** Why this machine can't run the models of a CLI. Before any CLI was looked for, every model counts as usable. */
export const unavailableReason = (adapter: AdapterId, clis: readonly CliInfo[]) => {
  const cli = clis.find((info) => info.adapter === adapter);
  if (!cli || isCliUsable(cli)) return undefined;
  return cli.installed ? 'modelSetup.needsSetup' : 'modelSetup.notInstalled';
};
