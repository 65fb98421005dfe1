/** What the maestro learns of the programs on this machine. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { isCliUsable } from '@halvek/shared/domain/cliInfo';
import { backendAdapter } from '@halvek/shared/domain/maestroBackend';
import { findModelOption, modelsForAdapter } from '@halvek/shared/domain/modelCatalog';
import { resolveModelPool } from '@halvek/shared/domain/squad';
import { z } from 'zod';
import { CATALOG } from '../../catalogue/catalogue.ts';
import type { ToolKit } from '../kit/index.ts';
import { usableAdapters } from '../kit/panes.ts';
import { defineTool } from '../tool.ts';

export const harnessTools = ({ state, services, missionSquadFor }: ToolKit) => [
  defineTool({
    name: 'harness_detect',
    title: 'Detect the harness',
    description:
      'Returns the installed agent CLIs with their models, the available agents and the recipes. Check it before you choose who runs what, and never spend an expensive model on a mechanical task.',
    input: z.object({}),
    halvek: true,
    async handler(_args, ctx) {
      const clis = (await state.models.clisFresh(true)) ?? [];
      const defaultAdapter = await state.maestros.userDefaultAdapter();
      const { mission, squad } = missionSquadFor(ctx);
      const pool = resolveModelPool(mission?.modelPool, squad?.modelPool).map((id) => findModelOption(id)?.adapter);
      const usable = usableAdapters(clis);
      const released = usable.filter((adapter) => pool.length === 0 || pool.includes(adapter));
      return {
        ok: true,
        defaultAdapter,
        clis: clis.map((cli) => ({
          adapter: cli.adapter,
          installed: cli.installed,
          version: cli.version,
          usable: isCliUsable(cli),
          note: cli.setupHint,
          accountLabel: cli.accountLabel,
          models:
            cli.adapter === 'shell'
              ? []
              : modelsForAdapter(cli.adapter).map(({ id, label, tier, cost, bestFor }) => ({
                  id,
                  label,
                  tier,
                  cost,
                  bestFor,
                })),
        })),
        maestro: mission && {
          backend: mission.maestro,
          adapter: backendAdapter(mission.maestro),
          model:
            mission.maestro === 'mock' ? null : state.maestros.resolveMaestroModel(mission.maestro, squad, mission),
        },
        dispatchHint:
          usable.length > 0 && released.length === 0
            ? 'No usable agent CLI runs a model released for this mission — pane_create will refuse with MODEL_NOT_IN_POOL.'
            : dispatchHint(released, defaultAdapter, services.decisions?.()?.enabled() ?? false),
        agents: CATALOG.agents.map(({ id, name, adapter, model, effort, description }) => ({
          agentId: id,
          name,
          adapter,
          model,
          effort,
          bestFor: description,
        })),
        recipes: CATALOG.recipes.map(({ taskType, agentId, notes }) => ({ taskType, agentId, notes })),
      };
    },
  }),
];

export const dispatchHint = (
  usable: readonly AdapterId[],
  userDefault: AdapterId | null,
  decisionsOn: boolean,
): string => {
  if (userDefault && usable.includes(userDefault)) {
    const others = usable.filter((adapter) => adapter !== userDefault).join(', ') || 'none usable';
    return `The user chose "${userDefault}" as the default CLI: run the panes on it and omit \`adapter\` in pane_create so that it is used. Move a task to another provider (${others}) only when it clearly needs one, and say why in the pane's briefing.`;
  }
  if (usable.length > 1) {
    const choice = decisionsOn
      ? "Omit `adapter` and `model` in pane_create and pass the `cardId`: the decision engine then picks provider and model together from the squad's pool. Pin `adapter` only when you know better, since a pinned adapter limits the choice to that CLI's models."
      : 'Pass adapter+model explicitly in pane_create.';
    return `Providers usable now: ${usable.join(', ')}. Route each task by cost-benefit: frontier models for hard reasoning, standard for everyday work, fast for mechanical work. Spread the tasks across providers; mixing them in one mission is expected. ${choice}`;
  }
  return usable[0]
    ? `Only "${usable[0]}" is usable: keep every pane on it and pick the model by tier/cost.`
    : 'No agent CLI is usable — pane_create will refuse with ADAPTER_UNAVAILABLE.';
};
