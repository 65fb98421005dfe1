/** On which CLI the assistant's agent runs. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { BotAdapter } from '@halvek/shared/domain/bot/model';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import {
  backendAdapter,
  MAESTRO_PREFERENCE,
  type MaestroBackend,
  type MaestroSetting,
} from '@halvek/shared/domain/maestroBackend';
import { defaultModelForAdapter, EVU_PANE_MODEL, modelsForAdapter } from '@halvek/shared/domain/modelCatalog';
import { ClaudeCodeMaestro } from '../../maestro/backends/claudeCode.ts';
import { createMaestroRegistry } from '../../maestro/registry.ts';
import type { AppState } from '../../state/index.ts';
import { HalvekAskError } from './session.ts';
import { say } from './texts.ts';

/** Before the first detection (`clis` is null) the setting is trusted. */
export const resolveHalvekBackend = (
  setting: MaestroSetting,
  clis: readonly CliInfo[] | null,
): MaestroBackend | null => {
  if (setting === 'mock' || !clis) return setting === 'auto' ? 'claude-code' : setting;
  const isUsable = (backend: MaestroBackend) =>
    clis.some((cli) => cli.adapter === backendAdapter(backend) && isCliUsable(cli));
  return setting !== 'auto' && isUsable(setting) ? setting : (MAESTRO_PREFERENCE.find(isUsable) ?? null);
};

const halvekUnavailableMessage = (clis: readonly CliInfo[]): string => {
  const agents = clis.filter(({ adapter, installed }) => installed && adapter !== 'shell' && adapter !== 'browser');
  if (agents.length === 0) return say('noCli');
  const hints = agents
    .filter((cli) => cli.needsSetup)
    .map((cli) => `${cli.adapter}: ${(cli.setupHint || say('needsSetup')).replace(/\.$/, '')}`);
  return say('noReadyCli', { hints: hints.join('; ') });
};

/** Never a model of another CLI. Our own gets its faster one, as somebody waits to hear the reply. */
export const modelFor = (
  state: Pick<AppState, 'maestros'>,
  adapter: AdapterId,
  backend: MaestroBackend,
): string | null => {
  if (adapter === 'evu') return EVU_PANE_MODEL;
  const preferred = state.maestros.resolveMaestroModel(backend, null);
  return modelsForAdapter(adapter).some(({ id }) => id === preferred) ? preferred : defaultModelForAdapter(adapter);
};

/** Looks at all CLIs anew only when the one that should do is not ready. */
export const chooseCli = async (state: Pick<AppState, 'getSettings' | 'maestros' | 'models'>) => {
  const setting = state.getSettings().maestro;
  const maestros = createMaestroRegistry(new ClaudeCodeMaestro());
  const probe = async (backend: MaestroBackend) => {
    const { ready, reason } = await maestros.get(backend)!.detect(state.models.maestroEnv());
    if (ready) return null;
    const why = { reason: reason!.replace(/\.$/, '') };
    return backend === 'evu-agent' ? say('evuUnusable', why) : say('cannotStart', { backend, ...why });
  };

  const first = resolveHalvekBackend(setting, await state.models.clisFresh(false));
  const fault = first && (await probe(first));
  let backend = first;
  if (!backend || fault) {
    const clis = await state.models.refreshClis().catch(() => null);
    backend = resolveHalvekBackend(setting, clis);
    if (!backend) throw new HalvekAskError('halvek/unavailable', halvekUnavailableMessage(clis ?? []));
    const stillFault = backend === first ? fault : await probe(backend);
    if (stillFault) throw new HalvekAskError('halvek/unavailable', stillFault);
  }
  const adapter = BotAdapter.parse(backendAdapter(backend));
  const preferred = setting === 'auto' || setting === backend ? null : setting;
  return { adapter, model: modelFor(state, adapter, backend), preferred };
};
