/** Which models a bot can talk through, and which one it takes when the user leaves the choice to us. */
import { z } from 'zod';
import type { AdapterId } from '../adapter.ts';
import { type CliInfo, isCliUsable } from '../cliInfo.ts';
import { findModelOption, type ModelOption, modelOptions, withSavedModels } from '../modelCatalog.ts';

/** The agent CLIs that a bot may run on, the preferred one first. */
export const BOT_ADAPTERS = [
  'claude',
  'evu',
  'codex',
  'gemini',
  'grok',
  'cursor',
] as const satisfies readonly AdapterId[];
export const BotAdapter = z.enum(BOT_ADAPTERS);
export type BotAdapter = z.infer<typeof BotAdapter>;

export const DEFAULT_BOT_MODEL = 'sonnet';

export const isBotAdapter = (adapter: string): adapter is BotAdapter => BOT_ADAPTERS.some((known) => known === adapter);

export const botModelOptions = (): ModelOption[] => modelOptions().filter((option) => isBotAdapter(option.adapter));

/** The agent CLI behind a model, or null when the model is unknown or no bot can run on it. */
export const adapterForBotModel = (id: string | null | undefined): BotAdapter | null => {
  const adapter = findModelOption(id)?.adapter;
  return adapter && isBotAdapter(adapter) ? adapter : null;
};

export const isBotModel = (id: string | null | undefined): boolean => adapterForBotModel(id) !== null;

/** The model of a bot's turn. `usable` lists the CLIs that work right now; it only matters for an Automatic bot. */
export const resolveBotModel = (model: string | null, context?: { usable: readonly BotAdapter[] }): string => {
  if (model !== null) return model;
  if (!context || context.usable.includes('claude')) return DEFAULT_BOT_MODEL;
  if (context.usable.includes('evu')) return 'evu-core';
  const options = botModelOptions();
  for (const adapter of BOT_ADAPTERS) {
    const first = context.usable.includes(adapter) && options.find((option) => option.adapter === adapter);
    if (first) return first.id;
  }
  return DEFAULT_BOT_MODEL;
};

type BotModelGroup = { adapter: BotAdapter; usable: boolean; models: ModelOption[] };

/** The model picker's groups. The saved model stays in sight even when its CLI is not usable. */
export const botModelGroups = (
  clis: readonly Pick<CliInfo, 'adapter' | 'installed' | 'needsSetup'>[],
  saved: string | null,
): BotModelGroup[] => {
  const isUsable = (adapter: string) => clis.some((cli) => cli.adapter === adapter && isCliUsable(cli));
  const options = withSavedModels(
    botModelOptions().filter((option) => isUsable(option.adapter)),
    [saved],
  );
  return BOT_ADAPTERS.map((adapter) => ({
    adapter,
    usable: isUsable(adapter),
    models: options.filter((option) => option.adapter === adapter),
  })).filter((group) => group.models.length > 0);
};
