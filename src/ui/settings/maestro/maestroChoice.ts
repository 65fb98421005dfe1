/** Which program runs the maestro, with which model, and what the settings come to on this machine. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import {
  backendAdapter,
  backendForModel,
  MAESTRO_PREFERENCE,
  type MaestroBackend,
  type MaestroSetting,
  resolveMaestroBackend,
} from '@halvek/shared/domain/maestroBackend';
import {
  findModelOption,
  type ModelOption,
  modelsForAdapter,
  type ModelTier,
  withSavedModels,
} from '@halvek/shared/domain/modelCatalog';

export const BACKEND_LABEL: Readonly<Record<MaestroBackend, string>> = {
  'claude-code': 'Claude Code',
  'evu-agent': 'Evu Agent',
  codex: 'Codex',
  gemini: 'Gemini',
  grok: 'Grok',
  cursor: 'Cursor',
  mock: 'Mock',
};

export const TIER_ACCENT: Readonly<Record<ModelTier, string>> = {
  frontier: 'var(--color-agent-codex)',
  standard: 'var(--accent)',
  fast: 'var(--color-dim)',
};

/** Whether a pane of it could be opened; a CLI that still needs a login counts. */
export const isAdapterInstalled = (adapter: AdapterId, clis: readonly CliInfo[]): boolean =>
  ['shell', 'browser'].includes(adapter) || clis.some((cli) => cli.adapter === adapter && cli.installed);

export const backendUsable = (backend: MaestroBackend, clis: readonly CliInfo[]): boolean => {
  const adapter = backendAdapter(backend);
  return adapter === null || clis.some((cli) => cli.adapter === adapter && isCliUsable(cli));
};

/** In the order of the buttons. Our own agent has none: it is chosen by its models. */
const MAESTRO_OPTIONS = ['auto', 'claude-code', 'codex', 'gemini', 'grok', 'cursor', 'mock'] as const;

export const maestroOptionAvailability = (clis: readonly CliInfo[]) =>
  MAESTRO_OPTIONS.map((value) => ({ value, available: value === 'auto' || backendUsable(value, clis) }));

export type MaestroResolutionLine =
  | { kind: 'none' | 'unavailable' }
  | { kind: 'auto' | 'explicit-unavailable'; backend: MaestroBackend }
  | { kind: 'fallback'; requested: MaestroBackend; backend: MaestroBackend };

/** What to tell the person about the choice. */
export const maestroResolutionLine = (
  setting: MaestroSetting,
  clis: readonly CliInfo[],
  model: string | null,
): MaestroResolutionLine => {
  const { backend, reason, requested } = resolveMaestroBackend(setting, clis, model);
  if (!backend) return { kind: 'unavailable' };
  if (reason === 'auto' || reason === 'model') return { kind: 'auto', backend };
  if (reason === 'fallback' && requested) return { kind: 'fallback', requested, backend };
  return backendUsable(backend, clis) ? { kind: 'none' } : { kind: 'explicit-unavailable', backend };
};

/** The models of one program, with a stored one that it no longer lists. */
export const maestroModelOptions = (backend: MaestroBackend | null, saved: string | null): ModelOption[] => {
  const adapter = backend && backendAdapter(backend);
  if (!adapter) return [];
  const known = findModelOption(saved)?.adapter === adapter ? saved : null;
  return [...withSavedModels(modelsForAdapter(adapter), [known])];
};

interface MaestroModelChoice extends ModelOption {
  backend: MaestroBackend;
  /** Of another program than the one that would run now: choosing it changes the program. */
  foreign: boolean;
}

export const maestroModelChoices = (
  backend: MaestroBackend | null,
  clis: readonly CliInfo[],
  saved: string | null,
): MaestroModelChoice[] => {
  if (backend === null || backend === 'mock') return [];
  const others = MAESTRO_PREFERENCE.filter((other) => other !== backend && backendUsable(other, clis));
  return [backend, ...others].flatMap((own) =>
    maestroModelOptions(own, saved).map((model) => ({ ...model, backend: own, foreign: own !== backend })),
  );
};

/** The model to keep when the program changes. */
export const nextMaestroModel = (current: string | null, backend: MaestroBackend | null): string | null =>
  maestroModelOptions(backend, current).some(({ id }) => id === current) ? current : null;

/** The program to store when a model is chosen. */
export const nextMaestroSetting = (
  model: string | null,
  setting: MaestroSetting,
  clis: readonly CliInfo[],
): MaestroSetting => {
  const backend = backendForModel(model);
  if (!backend || setting === 'mock') return setting;
  if (setting === 'auto' && resolveMaestroBackend('auto', clis, model).backend === backend) return 'auto';
  return clis.length === 0 || backendUsable(backend, clis) ? backend : setting;
};
