import { isCliUsable } from '@halvek/shared/domain/cliInfo';
import { backendAdapter, type MaestroBackend } from '@halvek/shared/domain/maestroBackend';
import { modelOptions } from '@halvek/shared/domain/modelCatalog';
import type { Workspace } from '@halvek/shared/domain/workspace';
import type { AppState } from '../../state/index.ts';
import { MAESTRO_BACKENDS } from './bodies.ts';

const MAESTRO_LABELS: Record<MaestroBackend, string> = {
  'claude-code': 'Claude Code',
  'evu-agent': 'Evu Agent',
  codex: 'Codex',
  gemini: 'Gemini',
  cursor: 'Cursor',
  grok: 'Grok',
  mock: 'Mock (scripted, no CLI required)',
};

export const workspaceView = ({ id, name, path }: Readonly<Workspace>) => ({ id, name, path });

/** All that a mission request can choose from. */
export const studioCatalog = async (state: Pick<AppState, 'get' | 'models' | 'squads'>) => {
  const clis = (await state.models.clisFresh(true).catch(() => null)) ?? [];
  const { squads, agents } = state.squads.catalog();
  const agentView = (agentId: string) =>
    agents.filter(({ id }) => id === agentId).map(({ name, adapter, model }) => ({ agentId, name, adapter, model }));
  return {
    activeWorkspaceId: state.get().activeWorkspaceId,
    workspaces: state.get().workspaces.map(workspaceView),
    squads: squads.map(({ id, name, description, modelPool, agentModels, agentIds }) => ({
      id,
      name,
      description,
      modelPool,
      agentModels,
      agents: agentIds.flatMap(agentView),
    })),
    maestros: MAESTRO_BACKENDS.map((id) => ({
      id,
      label: MAESTRO_LABELS[id],
      available: id === 'mock' || clis.some((cli) => cli.adapter === backendAdapter(id) && isCliUsable(cli)),
    })),
    models: modelOptions().map(({ id, label, adapter, tier, cost, bestFor, contextWindow }) => ({
      id,
      label,
      adapter,
      tier,
      cost,
      bestFor,
      ...(contextWindow && { contextWindow }),
    })),
  };
};
